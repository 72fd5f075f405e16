import type { ReactNode } from "react";
import type { GlyphName } from "../glyphs/icons.ts";
import type { StatusPresence } from "../people/status-dot.tsx";

/** How an item was chosen. */
export interface MenuModifiers {
  readonly shift: boolean;
}

export type MenuAction =
  | { readonly kind: "Run"; readonly run: (modifiers: MenuModifiers) => void }
  | { readonly kind: "Submenu"; readonly entries: readonly MenuEntry[] };

/** Stands in the icon's column. */
export type MenuMark =
  | { readonly kind: "Dot"; readonly dot: StatusPresence }
  | { readonly kind: "Emoji"; readonly emoji: string }
  | { readonly kind: "Picture"; readonly picture: ReactNode };

/** A small button at an item's end with an action of its own. */
export interface TrailingAction {
  readonly label: string;
  readonly icon: GlyphName;
  readonly run: () => void;
}

export interface MenuItem {
  readonly kind: "Item";
  readonly key: string;
  readonly label: string;
  readonly icon?: GlyphName | undefined;
  readonly mark?: MenuMark | undefined;
  /** A smaller line under the label. */
  readonly note?: string | undefined;
  readonly danger?: boolean | undefined;
  readonly disabled?: boolean | undefined;
  /** A tick after the label. */
  readonly checked?: boolean | undefined;
  readonly checkBox?: "Checked" | "Unchecked" | undefined;
  readonly radio?: "Chosen" | "Unchosen" | undefined;
  readonly trailing?: TrailingAction | undefined;
  readonly action: MenuAction;
}

type ItemLook = Omit<MenuItem, "kind" | "key" | "label" | "action">;

export const menuItem = (
  key: string,
  label: string,
  run: (modifiers: MenuModifiers) => void,
  look: ItemLook = {},
): MenuItem => ({ kind: "Item", key, label, ...look, action: { kind: "Run", run } });

export const submenuItem = (key: string, label: string, entries: readonly MenuEntry[]): MenuItem => ({
  kind: "Item",
  key,
  label,
  action: { kind: "Submenu", entries },
});

interface MenuTile {
  readonly key: string;
  readonly label: string;
  readonly emoji: string;
  readonly run: (modifiers: MenuModifiers) => void;
}

/** One entry of a menu; the keys of the items and tiles of one menu differ from one another. */
export type MenuEntry =
  | MenuItem
  | { readonly kind: "Separator"; readonly key: string }
  | { readonly kind: "Heading"; readonly key: string; readonly label: string }
  | { readonly kind: "Tiles"; readonly key: string; readonly tiles: readonly MenuTile[] };

/** A place that the menu's highlight can reach. */
export type MenuSpot =
  | { readonly kind: "Parent"; readonly key: string }
  | { readonly kind: "Item" | "Tile"; readonly key: string; readonly run: (modifiers: MenuModifiers) => void };

/** The spots of a menu from top to bottom; what is disabled, a heading or a line is none. */
export const spotsOf = (entries: readonly MenuEntry[]): readonly MenuSpot[] =>
  entries.flatMap((entry): readonly MenuSpot[] => {
    if (entry.kind === "Tiles") return entry.tiles.map(({ key, run }) => ({ kind: "Tile", key, run }));
    if (entry.kind !== "Item" || entry.disabled) return [];
    const { key, action } = entry;
    return [action.kind === "Submenu" ? { kind: "Parent", key } : { kind: "Item", key, run: action.run }];
  });

/** The item's state for assistive technology; none for an item without one. */
export function checkedOf({ radio, checkBox, checked }: MenuItem): boolean | undefined {
  if (radio) return radio === "Chosen";
  if (checkBox) return checkBox === "Checked";
  return checked;
}
