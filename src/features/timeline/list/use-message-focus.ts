import { type FocusEvent, type KeyboardEvent, type RefObject, useEffect, useMemo } from "react";
import { flushSync } from "react-dom";
import { CARD_ATTRIBUTE } from "../../../common/controls/cards/floating-card.tsx";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { besideAnchor } from "../acting/click-anchor.ts";
import type { MessageActing } from "../acting/use-message-acting.ts";
import type { RowMarkStore } from "../row/row-marks.ts";
import { focusableRows, type MessageKey, messageKeyOf, movedFocus } from "./message-keys.ts";

interface MessageFocusOptions {
  readonly rows: readonly MessageItem[];
  /** The rows that another one draws. */
  readonly folded: ReadonlySet<ItemId>;
  readonly list: RefObject<HTMLElement | null>;
  readonly marks: RowMarkStore;
  readonly acting: MessageActing;
  readonly toComposer: () => void;
}

interface MessageFocus {
  readonly focusNewest: () => void;
  readonly keyDown: (event: KeyboardEvent) => void;
  readonly blurred: (event: FocusEvent) => void;
}

const focusedRow = (list: Element | null): HTMLElement | null =>
  list?.querySelector<HTMLElement>(':scope > [data-focused="true"]') ?? null;

/** Lets the keyboard hold one message at a time, step from message to message and act on the one that it holds. */
export function useMessageFocus(options: MessageFocusOptions): MessageFocus {
  const { rows, folded, list, marks, acting, toComposer } = options;

  const focus = (itemId: ItemId | undefined): void => {
    // Only a row drawn as the focused one can take the focus.
    flushSync(() => marks.move("focused", itemId));
    focusedRow(list.current)?.focus();
  };

  const focusNewest = useLatest(() => focus(focusableRows(rows, folded).at(-1)));

  const keyDown = useLatest((event: KeyboardEvent) => {
    const row = focusedRow(list.current);
    if (!row || event.target !== row || event.nativeEvent.isComposing) return;
    const item = rows.find(({ itemId }) => itemId === marks.rowWith("focused"));
    const key = messageKeyOf(event);
    if (!item || !key) return;
    event.preventDefault();
    if (key.kind === "Move") focus(movedFocus(focusableRows(rows, folded), item.itemId, key.move));
    else if (key.kind === "ToComposer") toComposer();
    else runKey(key.kind, item, row, acting);
  });

  const blurred = useLatest(({ target, relatedTarget }: FocusEvent) => {
    // The window lost the focus, or a card or dialogue took it: each gives it back to the very row.
    const comesBack = document.activeElement === target || acting.card.snapshot() || list.current?.closest("[inert]");
    if (!relatedTarget && !comesBack) marks.move("focused", undefined);
  });

  // Also after a card or dialogue that was opened from the message, the focus may go on to somewhere else.
  const movedOn = useLatest(({ target }: Event) => {
    if (!(target instanceof Element) || list.current?.contains(target)) return;
    if (!target.closest(`[${CARD_ATTRIBUTE}], [aria-modal="true"]`)) marks.move("focused", undefined);
  });
  useEffect(() => {
    document.addEventListener("focusin", movedOn);
    return () => document.removeEventListener("focusin", movedOn);
  }, [movedOn]);

  return useMemo(() => ({ focusNewest, keyDown, blurred }), [focusNewest, keyDown, blurred]);
}

type ActionKey = Exclude<MessageKey["kind"], "Move" | "ToComposer">;

/** Runs a key's action on the message, if the message offers it. Keys always ask, where there is a question. */
function runKey(key: ActionKey, item: MessageItem, row: Element, acting: MessageActing): void {
  const offers = acting.offersOf(item);
  const asking = { shift: false };
  if (key === "Edit" && offers.edit) acting.edit(item);
  if (key === "Delete" && offers.delete) void acting.confirmDelete(item);
  if (key === "Pin" && offers.unpin) acting.unpin(item, asking);
  else if (key === "Pin" && offers.pin) acting.pin(item, asking);
  if (key === "React" && offers.react) {
    acting.openCard("Picker", item, besideAnchor(row.querySelector('[role="toolbar"]') ?? row));
  }
  if (key === "Reply" && offers.reply) acting.reply(item);
}
