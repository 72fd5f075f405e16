import { type RefObject, useEffect, useLayoutEffect, useMemo, useState } from "react";
import type { CardAnchor } from "../../../common/controls/cards/placing.ts";
import type { MenuEntry, MenuModifiers } from "../../../common/controls/menus/menu-entries.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import { bareEmoji } from "../../../shared/core-port/emoji.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { RowMarkStore } from "../row/row-marks.ts";
import type { RowActions } from "../row/use-row-actions.ts";
import { messageMenuEntries } from "./message-menu.ts";
import { type MessageOffers, messageOffers, type RoomOffering } from "./message-offers.ts";
import { shiftHeld } from "./shift-held.ts";

type ActingCardKind = "Menu" | "Picker";

/** The menu or reaction picker of one message: a list shows one at a time. */
interface OpenCard {
  readonly kind: ActingCardKind;
  readonly itemId: ItemId;
  readonly anchor: CardAnchor;
  /** The button that opened the card and closes it again. */
  readonly opener?: RefObject<Element | null> | undefined;
}

type ItemAction = (item: MessageItem) => void;
type AskedAction = (item: MessageItem, modifiers: MenuModifiers) => void;

/** What only the list itself can do with a message. */
interface ListOperations {
  readonly reply: ItemAction;
  readonly edit: ItemAction;
  readonly createThread: ItemAction;
  readonly endPoll: ItemAction;
  readonly pin: AskedAction;
  readonly unpin: AskedAction;
  /** Asks whether to delete the message, deletes it then, and gives the answer. */
  readonly confirmDelete: (item: MessageItem) => Promise<boolean>;
}

/**
 * Everything that can be done with a list's messages. The record stays the same while the list lives, so rows that hold
 * it are not drawn again; what changes is in its stores.
 */
export interface MessageActing extends ListOperations {
  readonly card: ReadableStore<OpenCard | undefined>;
  readonly room: ReadableStore<RoomOffering>;
  readonly shiftHeld: ReadableStore<boolean>;
  readonly quickReactions: ReadableStore<readonly string[]>;
  readonly offersOf: (item: MessageItem) => MessageOffers;
  /** Adds the reader's reaction, or takes it away. */
  readonly toggle: (item: MessageItem, reaction: string) => void;
  /** Adds a reaction, unless the reader has made it already. */
  readonly pick: (item: MessageItem, reaction: string) => void;
  readonly openCard: (
    kind: ActingCardKind,
    item: MessageItem,
    anchor: CardAnchor,
    opener?: RefObject<Element | null>,
  ) => void;
  readonly close: () => void;
  readonly copyLink: ItemAction;
  readonly copyId: ItemAction;
  readonly deleteNow: ItemAction;
  readonly menuEntries: (item: MessageItem, menu: OpenCard) => readonly MenuEntry[];
}

interface ActingSources extends ListOperations {
  readonly marks: RowMarkStore;
  readonly actions: RowActions;
  readonly room: RoomOffering;
}

export function useMessageActing(sources: ActingSources): MessageActing {
  const { actions, room, marks } = sources;
  const [card] = useState(() => new ValueStore<OpenCard | undefined>(undefined));
  const [offering] = useState(() => new ValueStore(room));
  const [shift] = useState(shiftHeld);
  useLayoutEffect(() => offering.set(room), [offering, room]);
  // Kept open while no toolbar reads it: Shift may be held before one shows.
  useEffect(() => shift.subscribe(() => {}), [shift]);

  const reply = useLatest(sources.reply);
  const edit = useLatest(sources.edit);
  const createThread = useLatest(sources.createThread);
  const endPoll = useLatest(sources.endPoll);
  const pin = useLatest(sources.pin);
  const unpin = useLatest(sources.unpin);
  const confirmDelete = useLatest(sources.confirmDelete);

  return useMemo(() => {
    const show = (next: OpenCard | undefined): void => {
      card.set(next);
      marks.move("cardOpen", next?.itemId);
    };
    const offersOf = (item: MessageItem): MessageOffers => messageOffers(item, offering.snapshot());
    const toggle = (item: MessageItem, reaction: string): void => actions.react(item.itemId, reaction);
    // The second press of a double click comes before the row shows the first, and would take the reaction back.
    const picked = new WeakMap<MessageItem, string>();
    const pick = (item: MessageItem, reaction: string): void => {
      const emoji = bareEmoji(reaction);
      const isMade = item.reactions.some(({ key, reactedByMe }) => bareEmoji(key) === emoji && reactedByMe);
      if (isMade || picked.get(item) === reaction) return;
      picked.set(item, reaction);
      toggle(item, reaction);
    };
    const download = ({ itemId, media }: MessageItem): void => {
      if (media) actions.saveFile(itemId, media.filename);
    };
    const copyLink = ({ eventId }: MessageItem): void => {
      if (eventId !== undefined) actions.copyLink(eventId);
    };
    const copyId = ({ eventId }: MessageItem): void => {
      if (eventId !== undefined) actions.copyId(eventId);
    };
    const deleteNow = ({ itemId }: MessageItem): void => actions.deleteMessage(itemId);
    return {
      card,
      room: offering,
      shiftHeld: shift,
      quickReactions: actions.quickReactions,
      offersOf,
      toggle,
      pick,
      openCard: (kind, { itemId }, anchor, opener) => {
        const open = card.snapshot();
        const closes = opener !== undefined && open?.kind === kind && open.itemId === itemId;
        show(closes ? undefined : { kind, itemId, anchor, opener });
      },
      close: () => show(undefined),
      reply,
      edit,
      createThread,
      endPoll,
      pin,
      unpin,
      confirmDelete,
      copyLink,
      copyId,
      deleteNow,
      menuEntries: (item, { anchor }) =>
        messageMenuEntries(offersOf(item), actions.quickReactions.snapshot(), {
          react: (reaction) => pick(item, reaction),
          // The menu has closed itself by then.
          addReaction: () => show({ kind: "Picker", itemId: item.itemId, anchor }),
          reply: () => reply(item),
          edit: () => edit(item),
          createThread: () => createThread(item),
          endPoll: () => endPoll(item),
          pin: (modifiers) => pin(item, modifiers),
          unpin: (modifiers) => unpin(item, modifiers),
          download: () => download(item),
          copyText: () => actions.copyText(item.itemId),
          copyLink: () => copyLink(item),
          copyId: () => copyId(item),
          delete: ({ shift: isHeld }) => (isHeld ? deleteNow(item) : void confirmDelete(item)),
        }),
    };
  }, [actions, marks, card, offering, shift, reply, edit, createThread, endPoll, pin, unpin, confirmDelete]);
}
