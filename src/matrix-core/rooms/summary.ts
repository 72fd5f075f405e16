import type { PersonFace } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import type { RoomSummary } from "../../shared/core-port/rooms.ts";
import type { RoomAttention } from "../attention/room-attention.ts";
import { faceOf, memberFace, nameAmongOthers, personFace, personOf } from "../events/face.ts";
import { ignoredPeople } from "../events/ignored.ts";
import { CLOSED_CONVERSATION, GROUP, SPACE_ORDER } from "../events/own-data.ts";
import { eventLevel, levelOf, powersOf, rightsOf } from "../events/power-levels.ts";
import { type Content, type MatrixEvent, number, record, text, texts } from "../matrix-event.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Member, StoredRoom } from "../storage/room-store.ts";
import { givenName } from "../text/given-name.ts";
import { compareTexts } from "../text/name-order.ts";
import type { KnownNames } from "./known-names.ts";
import type { RoomEntry, SpaceChild } from "./room-entry.ts";

/** What a room's entry needs beside the room's own state. */
export interface Surroundings extends Pick<SessionContext, "userId" | "database" | "rooms"> {
  readonly attention: RoomAttention;
  readonly names: KnownNames;
  /** The people with whom the reader marked the room as a direct conversation. */
  readonly directWith: (roomId: string) => readonly string[];
}

const EMPTY_ROOM = "Empty Room";
const FACES = 2;
/** By how many people a homeserver names a room. */
const MOST_HEROES = 5;

/** Bridges put people of another network into a room; either event tells so. */
const BRIDGE_TYPES = ["m.bridge", "uk.half-shot.bridge"];

/**
 * Builds a room's entry from what the store holds; none when the reader is not in the room, nor invited by anybody whom
 * they hear.
 */
export function entryOf(room: StoredRoom, surroundings: Surroundings): RoomEntry | undefined {
  const { membership, roomId } = room;
  if (membership !== "join" && membership !== "invite") return undefined;
  const { userId, rooms, database, attention } = surroundings;
  const own = rooms.member(room.number, userId);
  if (membership === "invite" && own && ignoredPeople(rooms).has(own.event.sender)) return undefined;
  const rows = database.all<{ event: string }>(
    "SELECT event FROM state WHERE room = ? AND type <> 'm.room.member'",
    room.number,
  );
  const state = Map.groupBy(
    rows.map(({ event }): MatrixEvent => JSON.parse(event)),
    ({ type }) => type,
  );
  const content = (type: string): Content => state.get(type)?.find((event) => event.state_key === "")?.content ?? {};

  const isSpace = text(content("m.room.create").type) === "m.space";
  const powers = powersOf(content("m.room.power_levels"), state.get("m.room.create")?.[0]);
  const mayWrite = levelOf(powers, userId) >= eventLevel(powers.levels, "m.room.message", false);
  const bridges = BRIDGE_TYPES.flatMap((type) => state.get(type) ?? []).map((event) => event.content);
  // Bots that serve the room are no part of the conversation. Not every bridge marks its own as one.
  const servants = new Set([
    ...texts(content("io.element.functional_members").service_members),
    ...texts(bridges.map((bridge) => bridge.bridgebot)),
  ]);
  const people =
    membership === "invite"
      ? peopleOfInvitation(room, own, surroundings)
      : peopleOf(room, surroundings, content, servants);
  const name = givenName(content("m.room.name").name);
  const topic = text(content("m.room.topic").topic)?.trim() ?? "";
  const picture = text(content("m.room.avatar").url);
  const { partner, others, readers, isDirect, isGroup } = people;
  const displayName =
    name ??
    (partner && isDirect && !isGroup ? partner.displayName : undefined) ??
    givenName(content("m.room.canonical_alias").alias) ??
    (others.length > 0 ? others.map((person) => person.displayName).join(", ") : EMPTY_ROOM) +
      (membership === "invite" && isGroup ? " and others" : "");
  const face = isDirect && !isGroup && partner ? personFace(partner.userId, displayName, partner.avatarUrl) : undefined;
  const tags = record(rooms.accountData(room.number, "m.tag")?.tags) ?? {};
  const unread = attention.unreadOf(room);
  const listings = isSpace ? (state.get("m.space.child") ?? []) : undefined;
  const orderBy = (type: string): string | undefined => text(rooms.accountData(room.number, type)?.order);

  const summary = present({
    roomId,
    displayName,
    topic,
    ...faceOf(face?.userId ?? roomId, displayName, picture ?? face?.avatarUrl),
    isDm: isDirect && !isSpace,
    isGroupDm: isGroup && !isSpace,
    isBridged: bridges.some((bridge) => Object.keys(bridge).length > 0),
    isPrivate: !["public", "restricted", "knock_restricted"].includes(
      text(content("m.room.join_rules").join_rule) ?? "",
    ),
    isSpace,
    isMuted: attention.modeOf(roomId) === "Muted",
    isPinned: tags["m.favourite"] !== undefined,
    isReadOnly: membership === "join" && !isSpace && !mayWrite ? (true as const) : undefined,
    isUnread: unread.isUnread,
    unreadMessages: unread.messages,
    unreadMentions: unread.mentions,
    // Whoever was asked into a conversation belongs to it from the start, as in its member list.
    memberCount: isDirect ? readers : (room.joinedCount ?? others.length + (membership === "join" ? 1 : 0)),
    faces: isGroup && picture === undefined ? others.slice(0, FACES) : [],
    groupMemberIds: isGroup ? others.map((person) => person.userId) : [],
    partnerId: isDirect && !isGroup ? partner?.userId : undefined,
    inviter: membership === "invite" ? people.partner?.displayName : undefined,
    inviterId: membership === "invite" ? people.partner?.userId : undefined,
  }) satisfies RoomSummary;

  return present({
    number: room.number,
    membership,
    summary,
    lastActivity: room.lastActivity,
    since: own?.event.origin_server_ts ?? room.lastActivity,
    isClosed: isClosed(rooms.accountData(room.number, CLOSED_CONVERSATION), room.lastActivity),
    isEditable: membership === "join" && rightsOf(powers, userId).mayEditSettings,
    successor: text(content("m.room.tombstone").replacement_room),
    predecessor: text(record(content("m.room.create").predecessor)?.room_id),
    children: listings && spaceChildrenOf(listings),
    formerChildren: listings?.filter((event) => !isListing(event)).flatMap((event) => event.state_key ?? []),
    order: isSpace ? SPACE_ORDER.map(orderBy).find((order) => order !== undefined) : undefined,
    isInSpace: false,
    isReplaced: false,
  });
}

/** A room's entry after events that touched neither its state nor its account data. */
export function refreshed(entry: RoomEntry, room: StoredRoom, surroundings: Surroundings): RoomEntry {
  const { isUnread, messages, mentions } = surroundings.attention.unreadOf(room);
  const { summary } = entry;
  const isSame =
    summary.isUnread === isUnread && summary.unreadMessages === messages && summary.unreadMentions === mentions;
  const lastActivity = room.lastActivity;
  return {
    ...entry,
    lastActivity,
    isClosed: isClosed(surroundings.rooms.accountData(room.number, CLOSED_CONVERSATION), lastActivity),
    summary: isSame ? summary : { ...summary, isUnread, unreadMessages: messages, unreadMentions: mentions },
  };
}

interface People {
  readonly isDirect: boolean;
  readonly isGroup: boolean;
  /** The others that the room is named and drawn after. */
  readonly others: readonly PersonFace[];
  /** How many read what is written there, with the reader and whoever serves the room. */
  readonly readers: number;
  readonly partner: PersonFace | undefined;
}

function peopleOf(
  room: StoredRoom,
  { userId, rooms, directWith }: Surroundings,
  content: (type: string) => Content,
  servants: ReadonlySet<string>,
): People {
  // Whoever was invited by mail stands there by that address, which is nobody's id.
  const direct = directWith(room.roomId).filter((id) => id !== userId && id.startsWith("@"));
  const isDirect = directWith(room.roomId).length > 0;
  const isOther = (member: Member): boolean => member.userId !== userId;
  const isServant = (member: Member): boolean => servants.has(member.userId);

  const heroes = room.heroes.flatMap((id) => rooms.member(room.number, id) ?? []).filter(isOther);
  const everybody = (): readonly Member[] => rooms.members(room.number, "join", "invite").filter(isOther);
  const isNamed = givenName(content("m.room.name").name) ?? givenName(content("m.room.canonical_alias").alias);
  // Of whom to name a room that has lost its name, the homeserver tells only once somebody comes or goes.
  const heroesOrSome = () => (heroes.length > 0 || isNamed ? heroes : everybody().slice(0, MOST_HEROES));
  const there = isDirect ? everybody() : heroesOrSome();
  const known = there.length > 0 ? there : heroes;
  // The room's state calls them servants, and could say so of anybody: one who is there alone is no servant.
  const served = known.filter((member) => !isServant(member));
  const others = (served.length > 0 ? served : known).map(({ userId, event }) => memberFace(userId, event));
  const readers = Math.max(there.length, (room.joinedCount ?? 0) + (room.invitedCount ?? 0) - 1) + 1;
  const isGroup = isDirect && (direct.length > 1 || readers - there.filter(isServant).length > 2);
  // Whoever is there reads what is written. The homeserver keeps the list of conversations, and could name anybody in it.
  const named = direct.find((id) => others.length === 0 || others.some((person) => person.userId === id));
  const partnerId = named ?? others[0]?.userId;
  const partner =
    others.find((person) => person.userId === partnerId) ??
    (partnerId === undefined ? undefined : personOf(room.number, partnerId, rooms));
  return { isDirect, isGroup, others, readers, partner };
}

/**
 * An invitation is from whoever sent it, and from nobody else: the other people that it names are the word of the sender's
 * server, and may never have heard of it.
 */
function peopleOfInvitation({ number }: StoredRoom, own: Member | undefined, { rooms, names }: Surroundings): People {
  const isDirect = own?.event.content.is_direct === true;
  const face = own && personOf(number, own.event.sender, rooms);
  const inviter = face && { ...face, displayName: names.distinct(nameAmongOthers(face), face.userId) };
  const isGroup = isDirect && own?.event.content[GROUP] === true;
  return { isDirect, isGroup, others: inviter ? [inviter] : [], readers: 2, partner: inviter };
}

function isClosed(closed: Content | undefined, lastActivity: number): boolean {
  return lastActivity <= (number(closed?.until) ?? -1);
}

interface ChildEvent {
  readonly content: Content;
  readonly state_key?: string;
  readonly origin_server_ts?: number;
}

/** Whether a space still lists the room: without a server to join it through it was taken off. */
const isListing = ({ content }: ChildEvent): boolean => texts(content.via).length > 0;

/** Comes after every text that counts as an order. */
const UNORDERED = "\x7f";

/** What a space lists, in the order that the Matrix standard gives it. */
export function spaceChildrenOf(events: readonly ChildEvent[]): SpaceChild[] {
  const orderOf = ({ content: { order } }: ChildEvent): string =>
    typeof order === "string" && /^[\x20-\x7e]{1,50}$/.test(order) ? order : UNORDERED;
  return events
    .filter(isListing)
    .map(({ content, origin_server_ts: time = 0, state_key: roomId = "" }) => ({ content, time, roomId }))
    .sort((a, b) => compareTexts(orderOf(a), orderOf(b)) || a.time - b.time || compareTexts(a.roomId, b.roomId))
    .map(({ content, roomId }) => ({ roomId, via: texts(content.via), isSuggested: content.suggested === true }));
}
