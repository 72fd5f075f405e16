import type { InviteLink } from "../../shared/core-port/rooms.ts";
import { type EditorDocument, PERMALINK_PREFIX, withNodes } from "../../shared/markup/document.ts";
import { levelOf, powersIn } from "../events/power-levels.ts";
import { record, text } from "../matrix-event.ts";
import type { RoomStore } from "../storage/room-store.ts";

const MOST_SERVERS = 3;

/** Stars and tildes too: in a message they would become formats, and lead elsewhere. */
const encoded = (part: string): string => encodeURIComponent(part).replaceAll("*", "%2A").replaceAll("~", "%7E");

/** The link to a person, a room's address, or an id; ids of rooms need servers to go through. */
export function linkTo(target: string, via: readonly string[] = [], eventId?: string): string {
  const event = eventId === undefined ? "" : `/${encoded(eventId)}`;
  return `${PERMALINK_PREFIX}${encoded(target)}${event}${wayThrough(via)}`;
}

const wayThrough = (servers: readonly string[]): string =>
  servers.map((server, index) => `${index === 0 ? "?" : "&"}via=${encodeURIComponent(server)}`).join("");

/** The link to a room, by its address where it has one; with `eventId` to a message in it. */
export function roomLink(rooms: RoomStore, roomId: string, ownServer: string, eventId?: string): string {
  const alias = text(rooms.contentIn(roomId, "m.room.canonical_alias").alias);
  return eventId === undefined && alias !== undefined
    ? linkTo(alias)
    : linkTo(roomId, serversOf(rooms, roomId, ownServer), eventId);
}

/** The text with servers to go through for each room that it mentions: people of other homeservers find none by its id. */
export function withWays(document: EditorDocument, rooms: RoomStore, ownServer: string): EditorDocument {
  return withNodes(document, (node) => {
    if (node.type !== "pill" || node.pill.kind !== "Room") return node;
    const { href } = node.pill;
    const roomId = href.slice(PERMALINK_PREFIX.length);
    if (!/^![^?/]+$/.test(roomId)) return node;
    return { ...node, pill: { ...node.pill, href: `${href}${wayThrough(serversOf(rooms, roomId, ownServer))}` } };
  });
}

/**
 * The link for somebody from outside. A channel that is open to the members of a space shows itself to nobody else: the way
 * to it leads through the space.
 */
export function inviteLink(rooms: RoomStore, roomId: string, ownServer: string): InviteLink {
  const entrance = entranceOf(rooms, roomId);
  const isOpen = rooms.contentIn(entrance, "m.room.join_rules").join_rule === "public";
  return { address: roomLink(rooms, entrance, ownServer), isOpen };
}

/** Where somebody from outside comes to a room: itself, or the space to whose members it is open. */
export function entranceOf(rooms: RoomStore, roomId: string): string {
  const { allow, join_rule: rule } = rooms.contentIn(roomId, "m.room.join_rules");
  const space = (Array.isArray(allow) && rule !== "invite" ? allow : [])
    .map((way) => text(record(way)?.room_id) ?? "")
    .find((id) => rooms.room(id)?.membership === "join");
  return space ?? roomId;
}

/** Servers that will still know the room: that of its mightiest member, then those with the most members. */
export function serversOf(rooms: RoomStore, roomId: string, ownServer: string): string[] {
  const room = rooms.numberOf(roomId) ?? 0;
  const members = rooms.memberIds(room, "join");
  const powers = powersIn(rooms, room);
  const counts = new Map<string, number>([[ownServer, 0]]);
  let mightiest = members[0] ?? "";
  for (const userId of members) {
    const server = serverOf(userId);
    counts.set(server, (counts.get(server) ?? 0) + 1);
    if (levelOf(powers, userId) > levelOf(powers, mightiest)) mightiest = userId;
  }
  const servers = [...counts].sort(([, a], [, b]) => b - a).map(([server]) => server);
  return [...new Set([serverOf(mightiest), ...servers])].filter((server) => server !== "").slice(0, MOST_SERVERS);
}

/** The homeserver that an id was made on. */
export const serverOf = (id: string): string => id.slice(id.indexOf(":") + 1);
