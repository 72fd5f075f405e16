/*
 * Works out what the reader can do with one message from the message's own state and from what its
 * room allows. The result is a plain record of flags, which the menu and the toolbar both read, so
 * the two agree on what is possible. Nothing is stored here: a change of the item or the room
 * needs a new call.
 */
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { TimelineKind } from "../../../shared/timeline-key.ts";

/** What the reader can do with a message. */
export interface MessageOffers {
  readonly react: boolean;
  readonly reply: boolean;
  readonly edit: boolean;
  readonly createThread: boolean;
  readonly pin: boolean;
  readonly unpin: boolean;
  readonly endPoll: boolean;
  readonly download: boolean;
  readonly copyText: boolean;
  readonly copyLink: boolean;
  readonly copyId: boolean;
  readonly delete: boolean;
}

/** Of a row that is only looked at. */
export const NO_OFFERS: MessageOffers = {
  react: false,
  reply: false,
  edit: false,
  createThread: false,
  pin: false,
  unpin: false,
  endPoll: false,
  download: false,
  copyText: false,
  copyLink: false,
  copyId: false,
  delete: false,
};

/** What the room lets its rows offer. */
export interface RoomOffering {
  readonly timeline: TimelineKind;
  /** The pinned messages; absent until the room's pins have been read. */
  readonly pinned: readonly EventId[] | undefined;
  readonly canPin: boolean;
}

/**
 * Just the fields that the decision reads, so a caller needs no whole message.
 */
type OfferingItem = Pick<
  MessageItem,
  | "kind"
  | "eventId"
  | "sendState"
  | "canReply"
  | "canEdit"
  | "canDelete"
  | "thread"
  | "threadRootId"
  | "poll"
  | "body"
  | "media"
>;

export function messageOffers(item: OfferingItem, room: RoomOffering): MessageOffers {
  const { eventId } = item;
  const isReadable = item.kind === "Message";
  // A message without an event id has nothing yet that a link, a pin or a thread could refer to.
  const isSent = eventId !== undefined;
  // Undefined covers four cases alike: no readable message, no right to pin, not sent, or pins not
  // read yet. In each, neither pin nor unpin is offered. With pins ["$pinned"], "$sent" gets pin
  // and "$pinned" gets unpin.
  const pinned = isReadable && room.canPin && isSent ? room.pinned : undefined;
  const isPinned = isSent && pinned?.includes(eventId) === true;
  return {
    react: isReadable && item.sendState !== "Failed",
    reply: item.canReply,
    edit: item.canEdit,
    createThread: isReadable && isSent && !item.thread && !item.threadRootId && room.timeline === "Room",
    pin: pinned !== undefined && !isPinned,
    unpin: isPinned,
    endPoll: item.poll?.canEnd === true,
    download: isReadable && isSent && item.media !== undefined,
    copyText: isReadable && item.body !== "",
    copyLink: isSent,
    copyId: isSent,
    delete: item.canDelete,
  };
}

export const offersAnything = (offers: MessageOffers): boolean => Object.values(offers).some(Boolean);
