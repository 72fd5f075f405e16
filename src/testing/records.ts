/** Records of the core port for tests: whole ones, of which a test names only the fields that matter to it. */
import { wholeRoom } from "../shared/core-port/listed-room.ts";
import type { MessageItem, MessageLine, Reaction } from "../shared/core-port/messages.ts";
import type { MemberFace, PersonFace } from "../shared/core-port/people.ts";
import type { RoomSummary, SpaceSummary } from "../shared/core-port/rooms.ts";
import { messageItem, textBlock } from "./messages.ts";

const SERVER = "talvero.test";

function initialsOf(name: string): string {
  return name
    .split(/\s+/)
    .slice(0, 2)
    .map((word) => word.charAt(0).toUpperCase())
    .join("");
}

/** The colour of a face, the same for the same name. */
function colourOf(name: string): number {
  return [...name].reduce((sum, letter) => sum + letter.charCodeAt(0), 0) % 8;
}

const faceOf = (name: string) => ({ avatarIndex: colourOf(name), initials: initialsOf(name) });
const slugOf = (name: string): string => name.toLowerCase().replaceAll(/\W+/g, "-");

/** Somebody, by their display name: "Ada" is @ada:talvero.test. */
export function person(displayName: string, more: Partial<PersonFace> = {}): PersonFace {
  return { userId: `@${slugOf(displayName)}:${SERVER}`, displayName, ...faceOf(displayName), ...more };
}

export function member(displayName: string, more: Partial<MemberFace> = {}): MemberFace {
  return { ...person(displayName), verification: "NotVerified", isCrowned: false, isReader: false, ...more };
}

/** A joined room without anything unread: "general" is !general:talvero.test. */
export function room(displayName: string, more: Partial<RoomSummary> = {}): RoomSummary {
  return wholeRoom({
    roomId: `!${slugOf(displayName)}:${SERVER}`,
    displayName,
    ...faceOf(displayName),
    memberCount: 2,
    ...more,
  });
}

/** The direct conversation with somebody. */
export function conversation(partner: PersonFace, more: Partial<RoomSummary> = {}): RoomSummary {
  const { displayName, avatarIndex, initials, userId } = partner;
  return room(displayName, { isDm: true, partnerId: userId, avatarIndex, initials, ...more });
}

export function space(displayName: string, more: Partial<SpaceSummary> = {}): SpaceSummary {
  return {
    spaceId: `!${slugOf(displayName)}:${SERVER}`,
    displayName,
    ...faceOf(displayName),
    hasUnread: false,
    unreadMentions: 0,
    ...more,
  };
}

let rows = 0;

/** A row of a timeline without a sender, such as a divider or a system line. */
export function row(kind: MessageItem["kind"], more: Partial<MessageItem> = {}): MessageItem {
  rows += 1;
  const { senderId: _, senderInitials: __, senderAvatarIndex: ___, ...item } = messageItem({ canReply: false });
  return { ...item, itemId: `item-${rows}`, kind, senderName: "", ...more };
}

/** A text message that the server has; each is a minute later than the one made before it. */
export function message(sender: PersonFace, body: string, more: Partial<MessageItem> = {}): MessageItem {
  const item = row("Message", {
    senderId: sender.userId,
    senderName: sender.displayName,
    senderAvatarIndex: sender.avatarIndex,
    senderInitials: sender.initials,
    body,
    rich: [textBlock([body])],
    canReply: true,
  });
  return {
    ...item,
    eventId: `$event-${rows}`,
    timestampMs: Date.UTC(2026, 0, 5, 9) + rows * 60_000,
    ...more,
  };
}

/** A message of somebody as lists have it, on one line. */
export function messageLine(sender: PersonFace, preview: string, more: Partial<MessageLine> = {}): MessageLine {
  return {
    senderId: sender.userId,
    senderName: sender.displayName,
    senderAvatarIndex: sender.avatarIndex,
    senderInitials: sender.initials,
    timestampMs: Date.UTC(2026, 0, 5, 9),
    preview,
    isEmote: false,
    ...more,
  };
}

export function reaction(key: string, senders: readonly PersonFace[], reactedByMe = false): Reaction {
  return {
    key,
    count: senders.length,
    reactedByMe,
    senders: senders.map(({ userId, displayName }) => ({ userId, name: displayName })),
  };
}
