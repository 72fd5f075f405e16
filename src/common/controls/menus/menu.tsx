import { type KeyboardEvent, type ReactNode, type RefObject, useEffect, useId, useRef, useState } from "react";
import { FOCUS_AWAY } from "../buttons/focus-away.ts";
import { FloatingCard } from "../cards/floating-card.tsx";
import type { CardAnchor } from "../cards/placing.ts";
import { classNames } from "../class-names.ts";
import styles from "./menu.module.css";
import { type MenuEntry, type MenuModifiers, type MenuSpot, spotsOf, type TrailingAction } from "./menu-entries.ts";
import { MenuEntryView, type SpotProps } from "./menu-entry-view.tsx";
import { answerKey, type MenuLevel, menuKeyAction } from "./menu-keys.ts";
import { useCallingOff } from "./use-calling-off.ts";

type MenuWidth = "Menu" | "Message" | "SpaceMenu" | "Card" | "Choices" | "Field";

interface MenuLook {
  readonly anchor: CardAnchor;
  readonly label: string;
  /** Asks the owner to close the menu; it is asked before a chosen item runs. */
  readonly onClose: () => void;
  readonly width: MenuWidth;
  readonly opener?: RefObject<Element | null> | undefined;
  /** Drawn above the items, for the eyes and the pointer only: an item does whatever can be done there. */
  readonly head?: ReactNode;
}

interface MenuProps extends MenuLook {
  /** None while something that decides on them is still being read: the menu shows once they are there. */
  readonly entries: readonly MenuEntry[] | undefined;
}

/** A menu over the page. Arrow keys and the pointer move a highlight; the focus stays on the menu. */
export function Menu({ entries, ...look }: MenuProps) {
  const { opener, onClose } = look;
  useCallingOff(!entries, onClose, opener);
  return entries && <MenuCard {...look} entries={entries} level="Top" onBack={onClose} />;
}

interface MenuCardProps extends MenuLook {
  readonly entries: readonly MenuEntry[];
  readonly level: MenuLevel;
  /** Closes this level only. */
  readonly onBack: () => void;
}

interface OpenSubmenu {
  /** The key of the item beside which it stands. */
  readonly key: string;
  readonly anchor: CardAnchor;
}

const SUBMENU_GAP = 2;

/** What opens beside the item of a key; none when the menu has no such item, or no longer. */
function submenuOf(entries: readonly MenuEntry[], key: string | undefined): readonly MenuEntry[] | undefined {
  const entry = entries.find((other) => other.kind === "Item" && other.key === key);
  return entry?.kind === "Item" && entry.action.kind === "Submenu" ? entry.action.entries : undefined;
}

function MenuCard({ entries, anchor, label, onClose, width, opener, head, level, onBack }: MenuCardProps) {
  const id = useId();
  const elements = useRef(new Map<string, HTMLElement>());
  const [highlighted, setHighlighted] = useState<string>();
  const [submenu, setSubmenu] = useState<OpenSubmenu>();
  const submenuEntries = submenuOf(entries, submenu?.key);
  /** The item under the pointer, once the pointer has moved on it. */
  const pointed = useRef<string>(undefined);
  const spots = spotsOf(entries);
  const index = spots.findIndex(({ key }) => key === highlighted);
  const isLit = index >= 0;

  useEffect(() => {
    if (highlighted !== undefined) elements.current.get(highlighted)?.scrollIntoView({ block: "nearest" });
  }, [highlighted]);

  const openSubmenu = (key: string): void => {
    const target = elements.current.get(key)?.getBoundingClientRect();
    if (!submenuOf(entries, key) || !target || submenu?.key === key) return;
    setSubmenu({ key, anchor: { kind: "Beside", side: "Right", gap: SUBMENU_GAP, target } });
  };
  const closeSubmenu = (): void => setSubmenu(undefined);
  const run = (spot: MenuSpot, modifiers: MenuModifiers): void => {
    if (spot.kind === "Parent") return;
    onClose();
    spot.run(modifiers);
  };
  const runTrailing = (trailing: TrailingAction): void => {
    onClose();
    trailing.run();
  };

  const keyPressed = (event: KeyboardEvent): void => {
    // While a submenu is open the keys are its own; they pass here on their way up.
    const isOwn = event.target instanceof Node && event.currentTarget.contains(event.target);
    if (event.defaultPrevented || submenuEntries || !isOwn || event.nativeEvent.isComposing) return;
    const kinds = spots.map(({ kind }) => kind);
    const action = menuKeyAction(event.key, isLit ? index : undefined, kinds, level);
    if (action.kind === "None") return;
    event.preventDefault();
    event.stopPropagation();
    answerKey(action, spots, event.shiftKey, {
      highlight: setHighlighted,
      run,
      openSubmenu,
      back: onBack,
      close: onClose,
    });
  };

  const spotProps = (key: string): SpotProps => {
    const spot = spots.find((other) => other.key === key);
    return {
      id: `${id}${key}`,
      ref: (element) => {
        if (element) elements.current.set(key, element);
        return () => {
          elements.current.delete(key);
        };
      },
      "data-highlighted": spot !== undefined && key === highlighted,
      // Not on entering: an item that the arrow keys scroll under a resting pointer does not take the highlight.
      onPointerMove: () => {
        if (pointed.current === key) return;
        pointed.current = key;
        setHighlighted(spot?.key);
        if (spot?.kind === "Parent") openSubmenu(key);
        else closeSubmenu();
      },
      onPointerLeave: () => {
        pointed.current = undefined;
      },
      onClick: (event) => {
        if (spot?.kind === "Parent") openSubmenu(key);
        else if (spot) run(spot, { shift: event.shiftKey });
      },
    };
  };

  return (
    <FloatingCard
      anchor={anchor}
      role="menu"
      label={label}
      activeDescendant={isLit ? `${id}${highlighted}` : undefined}
      onClose={onClose}
      onKeyDown={keyPressed}
      // The focus stays on the card, which names the highlighted item, or on the submenu, which answers the keys.
      onMouseDown={FOCUS_AWAY.onMouseDown}
      className={menuClassOf(width, entries)}
      width={faceWidth(width, anchor)}
      opener={opener}
    >
      <MenuItems entries={entries} spotProps={spotProps} runTrailing={runTrailing} head={head} />
      {submenu && submenuEntries && (
        <MenuCard
          key={submenu.key}
          entries={submenuEntries}
          anchor={submenu.anchor}
          label={label}
          width="Menu"
          level="Submenu"
          onClose={onClose}
          onBack={closeSubmenu}
        />
      )}
    </FloatingCard>
  );
}

interface MenuItemsProps {
  readonly entries: readonly MenuEntry[];
  readonly spotProps: (key: string) => SpotProps;
  readonly runTrailing: (trailing: TrailingAction) => void;
  readonly head?: ReactNode;
}

function MenuItems({ entries, spotProps, runTrailing, head }: MenuItemsProps) {
  const views = entries.map((entry) => (
    <MenuEntryView key={entry.key} entry={entry} spotProps={spotProps} runTrailing={runTrailing} />
  ));
  if (!head) return views;
  return (
    <>
      <div aria-hidden="true">{head}</div>
      <div className={styles.itemBox}>{views}</div>
    </>
  );
}

const WIDTH_CLASSES: Record<MenuWidth, string | undefined> = {
  Menu: styles.wide,
  Message: styles.message,
  SpaceMenu: styles.space,
  Card: styles.card,
  Choices: styles.choices,
  Field: undefined,
};

function menuClassOf(width: MenuWidth, entries: readonly MenuEntry[]): string | undefined {
  const hasRadios = entries.some((entry) => entry.kind === "Item" && entry.radio);
  return classNames(styles.menu, WIDTH_CLASSES[width], hasRadios && styles.withRadios);
}

/** A field's menu is as wide as the field; the others take their width from their look. */
const faceWidth = (width: MenuWidth, anchor: CardAnchor): number | undefined =>
  width === "Field" && anchor.kind !== "Point" ? anchor.target.width : undefined;
