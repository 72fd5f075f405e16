import { type FocusEvent, type KeyboardEvent, type RefObject, useEffect, useMemo } from "react";
import { flushSync } from "react-dom";
import { CARD_ATTRIBUTE } from "../../../common/controls/cards/floating-card.tsx";
import { watchFocus } from "../../../common/controls/focus/watch-focus.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { EventId, ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { MessageShortcutId } from "../../../shared/shortcuts/shortcut-catalogue.ts";
import { besideAnchor } from "../acting/click-anchor.ts";
import type { MessageActing } from "../acting/use-message-acting.ts";
import type { RowMarkStore } from "../row/row-marks.ts";
import { type FocusMove, focusableRows, messageKeyOf, movedFocus } from "./message-keys.ts";
import { sideOf } from "./row-geometry.ts";

interface MessageFocusOptions {
  readonly rows: readonly MessageItem[];
  /** The rows that another one draws. */
  readonly folded: ReadonlySet<ItemId>;
  readonly scroller: RefObject<HTMLElement | null>;
  readonly list: RefObject<HTMLElement | null>;
  readonly marks: RowMarkStore;
  readonly acting: MessageActing;
  readonly toComposer: () => void;
}

interface MessageFocus {
  readonly focusNewest: () => void;
  /** Puts the keyboard on the lowest message in view. */
  readonly focusInView: () => void;
  /** Puts the keyboard on the message of an event, if that is drawn. */
  readonly focusEvent: (eventId: EventId) => void;
  readonly keyDown: (event: KeyboardEvent) => void;
  readonly blurred: (event: FocusEvent) => void;
}

const focusedRow = (list: Element | null): HTMLElement | null =>
  list?.querySelector<HTMLElement>(':scope > [data-focused="true"]') ?? null;

/** Lets the keyboard hold one message at a time, step from message to message and act on the one that it holds. */
export function useMessageFocus(options: MessageFocusOptions): MessageFocus {
  const { rows, folded, scroller, list, marks, acting, toComposer } = options;

  const focus = (itemId: ItemId | undefined): void => {
    // Only a row drawn as the focused one can take the focus.
    flushSync(() => marks.move("focused", itemId));
    focusedRow(list.current)?.focus();
  };

  const messagesInView = (): readonly ItemId[] => {
    const view = scroller.current;
    const messages = new Set(focusableRows(rows, folded));
    return rows.flatMap(({ itemId }, index) => {
      const item = list.current?.children[index];
      return view && item && messages.has(itemId) && sideOf(view, item) === "InView" ? [itemId] : [];
    });
  };

  const focusNewest = useLatest(() => focus(focusableRows(rows, folded).at(-1)));
  const focusInView = useLatest(() => focus(messagesInView().at(-1) ?? focusableRows(rows, folded).at(-1)));

  const focusEvent = useLatest((eventId: EventId) => {
    const row = rows.find((candidate) => candidate.eventId === eventId);
    if (row && focusableRows(rows, folded).includes(row.itemId)) focus(row.itemId);
  });

  /** From a message that was scrolled away, an arrow key leads back into view, not away from what is being read. */
  const step = (current: ItemId, row: Element, move: FocusMove): ItemId | undefined => {
    const side = scroller.current && sideOf(scroller.current, row);
    const isStep = move === "Previous" || move === "Next";
    const edge = isStep && side !== "InView" ? messagesInView().at(side === "Below" ? -1 : 0) : undefined;
    return edge ?? movedFocus(focusableRows(rows, folded), current, move);
  };

  const keyDown = useLatest((event: KeyboardEvent) => {
    const row = focusedRow(list.current);
    if (!row || event.target !== row || event.nativeEvent.isComposing) return;
    const item = rows.find(({ itemId }) => itemId === marks.rowWith("focused"));
    const key = messageKeyOf(event);
    if (!item || !key) return;
    event.preventDefault();
    if (key.kind === "Move") focus(step(item.itemId, row, key.move));
    else shortcutsOn(item, row, acting, toComposer)[key.id]();
  });

  const blurred = useLatest(({ target, relatedTarget }: FocusEvent) => {
    // The window lost the focus, or a card or dialogue took it: each gives it back to the very row.
    const comesBack = document.activeElement === target || acting.card.snapshot() || list.current?.closest("[inert]");
    if (!relatedTarget && !comesBack) marks.move("focused", undefined);
  });

  // A control may go with its press, a taken back reaction for instance. The message that it belonged to stays. Whoever has
  // turned so many pages that their message itself was let go reads on among the others.
  const lost = useLatest(() => {
    const held = marks.rowWith("focused");
    const isGone = held !== undefined && !rows.some(({ itemId }) => itemId === held);
    if (isGone) focusInView();
    else focus(held);
  });
  useEffect(() => (list.current ? watchFocus(list.current, lost) : undefined), [list, lost]);

  // Also after a card or dialogue that was opened from the message, the focus may go on to somewhere else.
  const movedOn = useLatest(() => {
    const focused = document.activeElement;
    if (!focused || list.current?.contains(focused)) return;
    if (!focused.closest(`[${CARD_ATTRIBUTE}], [aria-modal="true"]`)) marks.move("focused", undefined);
  });
  useEffect(() => {
    document.addEventListener("focusin", movedOn);
    return () => document.removeEventListener("focusin", movedOn);
  }, [movedOn]);

  return useMemo(
    () => ({ focusNewest, focusInView, focusEvent, keyDown, blurred }),
    [focusNewest, focusInView, focusEvent, keyDown, blurred],
  );
}

/** What each shortcut does to a message, if that offers it. Keys always ask, where there is a question. */
function shortcutsOn(
  item: MessageItem,
  row: Element,
  acting: MessageActing,
  toComposer: () => void,
): Readonly<Record<MessageShortcutId, () => void>> {
  const offers = acting.offersOf(item);
  const asking = { shift: false };
  return {
    EditMessage: () => offers.edit && acting.edit(item),
    DeleteMessage: () => offers.delete && void acting.confirmDelete(item),
    PinMessage() {
      if (offers.unpin) acting.unpin(item, asking);
      else if (offers.pin) acting.pin(item, asking);
    },
    AddReaction: () =>
      offers.react && acting.openCard("Picker", item, besideAnchor(row.querySelector('[role="toolbar"]') ?? row)),
    ReplyToMessage: () => offers.reply && acting.reply(item),
    FocusTextArea: toComposer,
  };
}
