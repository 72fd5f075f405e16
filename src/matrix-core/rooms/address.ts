import type { LinkedPlace } from "../../shared/core-port/reading.ts";
import type { SessionContext } from "../session/session-context.ts";
import { failed } from "./membership.ts";

/** Where a typed or pasted address leads. */
export interface RoomAddress {
  /** A room's id or alias. */
  readonly target: string;
  /** Of the message there that is meant. */
  readonly eventId?: string;
  readonly via: readonly string[];
}

const ALIAS = /^#[^\s:]+:[^\s/?#]+$/;
/** Ids of newer rooms name no server. */
const ROOM_ID = /^![^\s:/?]+(?::[^\s/?#]+)?$/;
const PERMALINK = /^https?:\/\/(?:www\.)?matrix\.to\/#\//i;

/** Reads an alias, an id, a permalink or a matrix: address; fails with kind "InvalidAddress" for anything else. */
export function roomAddressOf(text: string): RoomAddress {
  const typed = text.trim();
  if (ALIAS.test(typed) || ROOM_ID.test(typed)) return { target: typed, via: [] };
  const address = PERMALINK.test(typed) ? permalinkOf(typed.replace(PERMALINK, "")) : uriOf(typed);
  if (!address || !(ALIAS.test(address.target) || ROOM_ID.test(address.target))) {
    throw failed("InvalidAddress", "that is no address of a room");
  }
  return address;
}

function permalinkOf(rest: string): RoomAddress | undefined {
  const [path = "", query = ""] = rest.split("?");
  const [target = "", eventId = ""] = path.split("/");
  return addressOf(target, query, eventId);
}

/** matrix:r/name:server and matrix:roomid/id:server, as the Matrix standard writes them. */
function uriOf(typed: string): RoomAddress | undefined {
  const [, kind = "", name = "", query = ""] = /^matrix:(r|roomid)\/([^/?]+)[^?]*(?:\?(.*))?$/i.exec(typed) ?? [];
  return name === "" ? undefined : addressOf(`${kind.toLowerCase() === "r" ? "#" : "!"}${name}`, query);
}

function addressOf(target: string, query: string, event = ""): RoomAddress | undefined {
  try {
    const eventId = decodeURIComponent(event);
    const via = new URLSearchParams(query).getAll("via");
    return { target: decodeURIComponent(target), ...(eventId.startsWith("$") && { eventId }), via };
  } catch {
    return undefined;
  }
}

/** The room to which a link leads, and the message in it; none where the reader isn't in that room. */
export function linkedPlace({ database, rooms }: SessionContext, link: string): LinkedPlace | undefined {
  let address: RoomAddress;
  try {
    address = roomAddressOf(link);
  } catch {
    return undefined;
  }
  const { target, eventId } = address;
  const found = database.get<{ number: number; room_id: string }>(
    `SELECT number, room_id FROM room WHERE membership = 'join' AND (room_id = ? OR EXISTS (
       SELECT 1 FROM state WHERE room = number AND type = 'm.room.canonical_alias' AND state_key = ''
       AND event ->> '$.content.alias' = ?))`,
    target,
    target,
  );
  // A space has no messages to show.
  if (!found || rooms.stateContent(found.number, "m.room.create").type === "m.space") return undefined;
  return { roomId: found.room_id, ...(eventId !== undefined && { eventId }) };
}
