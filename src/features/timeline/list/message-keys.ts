import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import {
  isShortcutPressed,
  type KeyPress,
  type MessageShortcutId,
  SHORTCUT_CATALOGUE,
} from "../../../shared/shortcuts/shortcut-catalogue.ts";

export type FocusMove = "Previous" | "Next" | "First" | "Last";

/** What a key does to the focused message. */
type MessageKey =
  { readonly kind: "Move"; readonly move: FocusMove } | { readonly kind: "Shortcut"; readonly id: MessageShortcutId };

const FOCUS_MOVES: Readonly<Record<string, FocusMove>> = {
  ArrowUp: "Previous",
  ArrowDown: "Next",
  Home: "First",
  End: "Last",
};

const MESSAGE_SHORTCUTS = SHORTCUT_CATALOGUE.filter((entry) => entry.section === "Messages");

export function messageKeyOf(press: KeyPress): MessageKey | undefined {
  const move = press.ctrlKey || press.metaKey || press.altKey ? undefined : FOCUS_MOVES[press.key];
  if (move) return { kind: "Move", move };
  const shortcut = MESSAGE_SHORTCUTS.find(({ id }) => isShortcutPressed(press, id));
  return shortcut && { kind: "Shortcut", id: shortcut.id };
}

/** The messages that the keyboard can hold, oldest first: those that the server has and that draw themselves. */
export function focusableRows(rows: readonly MessageItem[], folded: ReadonlySet<ItemId>): readonly ItemId[] {
  return rows.flatMap(({ kind, itemId, eventId }) =>
    isMessageKind(kind) && eventId !== undefined && !folded.has(itemId) ? [itemId] : [],
  );
}

/** Whether the row is drawn as a message, not as a line of the timeline. */
function isMessageKind(kind: MessageItem["kind"]): boolean {
  return kind === "Message" || kind === "Redacted" || kind === "Other" || kind === "UnableToDecrypt";
}

/** The message to focus after a move; at the ends it stays. */
export function movedFocus(rows: readonly ItemId[], current: ItemId, move: FocusMove): ItemId | undefined {
  const index = rows.indexOf(current);
  const last = rows.length - 1;
  if (index < 0 || move === "Last") return rows[last];
  if (move === "First") return rows[0];
  return rows[move === "Previous" ? Math.max(0, index - 1) : Math.min(last, index + 1)];
}
