/*
 * Splits a menu's keyboard into a decision and its execution. `menuKeyAction` works out from the
 * spots' kinds, the highlight and the level what a key means, without touching anything;
 * `answerKey` then looks up the spot and calls the matching move. Both must be given the same
 * spots in the same order, as only an index passes between them.
 */
import type { MenuModifiers, MenuSpot } from "./menu-entries.ts";

/** The menu itself, or one that opened beside an item. */
export type MenuLevel = "Top" | "Submenu";

export type MenuKeyAction =
  | { readonly kind: "Move" | "Run" | "OpenSubmenu"; readonly index: number }
  | { readonly kind: "CloseSubmenu" | "Close" | "None" };

const NONE: MenuKeyAction = { kind: "None" };

/**
 * The count is added first because a remainder keeps its sign: with 4 spots, -1 becomes 3 and 4
 * becomes 0. The count may not be 0.
 */
const wrapped = (index: number, count: number): number => (index + count) % count;

/** What a key does in a menu whose spots have these kinds and whose highlight stands at `highlighted`. */
export function menuKeyAction(
  key: string,
  highlighted: number | undefined,
  kinds: readonly MenuSpot["kind"][],
  level: MenuLevel,
): MenuKeyAction {
  const kind = highlighted === undefined ? undefined : kinds[highlighted];
  switch (key) {
    case "ArrowDown":
    case "ArrowUp": {
      if (kinds.length === 0) return NONE;
      const down = key === "ArrowDown";
      if (highlighted === undefined) return { kind: "Move", index: down ? 0 : kinds.length - 1 };
      return { kind: "Move", index: wrapped(highlighted + (down ? 1 : -1), kinds.length) };
    }
    case "Enter":
    case " ":
      if (highlighted === undefined) return NONE;
      return { kind: kind === "Parent" ? "OpenSubmenu" : "Run", index: highlighted };
    case "ArrowRight":
      if (highlighted === undefined) return NONE;
      if (kind === "Parent") return { kind: "OpenSubmenu", index: highlighted };
      return alongTiles(highlighted, 1, kinds);
    case "ArrowLeft":
      // A tile takes the key even where it can't move, so Left on the first tile doesn't close a
      // submenu.
      if (highlighted !== undefined && kind === "Tile") return alongTiles(highlighted, -1, kinds);
      return level === "Submenu" ? { kind: "CloseSubmenu" } : NONE;
    case "Escape":
      return { kind: level === "Submenu" ? "CloseSubmenu" : "Close" };
    case "Tab":
      return { kind: "Close" };
    default:
      return NONE;
  }
}

/**
 * Doesn't wrap: past either end the neighbour is undefined or of another kind, and nothing
 * happens.
 */
const alongTiles = (from: number, step: 1 | -1, kinds: readonly MenuSpot["kind"][]): MenuKeyAction =>
  kinds[from] === "Tile" && kinds[from + step] === "Tile" ? { kind: "Move", index: from + step } : NONE;

/** The moves by which a menu carries out what a key does. */
interface MenuMoves {
  readonly highlight: (key: string | undefined) => void;
  readonly run: (spot: MenuSpot, modifiers: MenuModifiers) => void;
  readonly openSubmenu: (key: string) => void;
  readonly back: () => void;
  readonly close: () => void;
}

/**
 * An index without a spot clears the highlight on Move and does nothing on Run or OpenSubmenu.
 * None falls through all the branches.
 */
export function answerKey(action: MenuKeyAction, spots: readonly MenuSpot[], shift: boolean, moves: MenuMoves): void {
  const spot = "index" in action ? spots[action.index] : undefined;
  if (action.kind === "Move") moves.highlight(spot?.key);
  else if (action.kind === "Run" && spot) moves.run(spot, { shift });
  else if (action.kind === "OpenSubmenu" && spot) moves.openSubmenu(spot.key);
  else if (action.kind === "CloseSubmenu") moves.back();
  else if (action.kind === "Close") moves.close();
}
