import { CoreError } from "../../shared/core-error.ts";
import { serverOf } from "./links.ts";

/** Where a typed or pasted address leads. */
export interface RoomAddress {
  /** A room's id or alias. */
  readonly target: string;
  readonly via: readonly string[];
  /** A message in it. */
  readonly eventId?: string;
}

const ALIAS = /^#[^\s:]+:[^\s/?#]+$/;
/** Ids of newer rooms name no server. */
const ROOM_ID = /^![^\s:/?]+(?::[^\s/?#]+)?$/;
const PERMALINK = /^https?:\/\/(?:www\.)?matrix\.to\/#\//i;

/** Reads an alias, an id, a permalink or a matrix: address; fails with kind "InvalidAddress" for anything else. */
export function roomAddressOf(text: string): RoomAddress {
  const typed = text.trim();
  if (ALIAS.test(typed) || ROOM_ID.test(typed)) return { target: typed, via: serversIn(typed) };
  const address = PERMALINK.test(typed) ? permalinkOf(typed.replace(PERMALINK, "")) : uriOf(typed);
  if (!address || !isRoom(address)) {
    throw new CoreError({ kind: "InvalidAddress", message: "that is no address of a room" });
  }
  return address;
}

/** Where a link in a message leads, if that is a room. */
export function linkedAddressOf(link: string): RoomAddress | undefined {
  const address = PERMALINK.test(link) ? permalinkOf(link.replace(PERMALINK, "")) : undefined;
  return address && isRoom(address) ? address : undefined;
}

const isRoom = ({ target }: RoomAddress): boolean => ALIAS.test(target) || ROOM_ID.test(target);

/** Where a room was made there may still be somebody in it, if nobody says more. */
const serversIn = (target: string): readonly string[] =>
  target.startsWith("!") && target.includes(":") ? [serverOf(target)] : [];

function permalinkOf(rest: string): RoomAddress | undefined {
  const [path = "", query = ""] = rest.split("?");
  const [target = "", event] = path.split("/");
  return addressOf(target, query, event);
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
    const room = decodeURIComponent(target);
    return { target: room, via: via.length > 0 ? via : serversIn(room), ...(eventId.startsWith("$") && { eventId }) };
  } catch {
    return undefined;
  }
}
