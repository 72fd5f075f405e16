import { CoreError } from "../../shared/core-error.ts";
import { present } from "../../shared/core-port/present.ts";
import type {
  ChannelAccess,
  DirectoryPage,
  JoinedRoom,
  LinkedRoom,
  RoomPreview,
} from "../../shared/core-port/rooms.ts";
import { timelineKeyOf } from "../../shared/timeline-key.ts";
import { threadRootOf } from "../events/event-kinds.ts";
import { faceOf } from "../events/face.ts";
import { pause } from "../pause.ts";
import type { PublicRoom } from "../session/answers.ts";
import { whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { drawableText } from "../text/drawable.ts";
import { givenName } from "../text/given-name.ts";
import { unknownHere } from "../unknown-here.ts";
import { linkedAddressOf, type RoomAddress, roomAddressOf } from "./address.ts";
import type { Arrivals } from "./arrivals.ts";
import { ENCRYPTED } from "./direct-messages.ts";
import { serverOf } from "./links.ts";
import type { MakeRoom, Making } from "./making.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";

const DIRECTORY_PAGE = 30;
/** How long a link to a room that the reader is in waits for its address. */
const ADDRESS_LIMIT_MS = 3000;

/** How a homeserver describes a room; an older one may know no more than its id. */
type RoomDescription = Pick<PublicRoom, "room_id"> & Partial<PublicRoom>;

/** Making rooms and spaces, and finding those of others by their address or in the directory. */
export function creatingOperations(
  { homeserver, serverName, rooms, events, closing }: SessionContext,
  book: RoomBook,
  arrivals: Arrivals,
  make: MakeRoom,
) {
  const create = async (name: string, options: object, place?: Making["place"]): Promise<string> => {
    const body = { preset: "private_chat", visibility: "private", ...options, name: name.trim() };
    const roomId = await make(present({ body, place }));
    await arrivals.arrived(roomId);
    return roomId;
  };

  /** Makes something that a space lists. Its members may join it, or only those who are invited. */
  const createWithin = async (
    spaceId: string,
    listId: string,
    name: string,
    isForMembers: boolean,
    options: { readonly initial_state?: readonly object[]; readonly creation_content?: object },
  ): Promise<string> => {
    if (!book.joined(spaceId)) throw unknownHere("space");
    const mapped = book.spaceOf(spaceId);
    if (listId !== spaceId && !mapped?.categories.some((category) => category.spaceId === listId)) {
      throw new CoreError({ kind: "InvalidSetting", message: "the category is not in the space" });
    }
    const initial_state = [
      ...(options.initial_state ?? []),
      { type: "m.space.parent", state_key: listId, content: { via: [serverName], canonical: true } },
    ];
    return create(name, { ...options, initial_state }, { spaceId, listId, isForMembers });
  };

  /** What the homeserver tells of a room that the reader may not be in. */
  const about = async ({ target, via: servers }: RoomAddress): Promise<RoomDescription> => {
    // Some tell only of the rooms that they are in themselves, and refuse all others.
    const older = whereRefused(["NotOffered", "Refused"], () => aboutOnOlderServer(target));
    const described = homeserver.roomSummary(target, servers).catch(older);
    return described.catch(
      whereRefused(["NotFound"], async () => {
        // Nobody makes up an id: it came with a link. An address leads somewhere, or it is none.
        const isAlias = !target.startsWith("!");
        const room_id = isAlias ? await homeserver.resolveAlias(target) : target;
        // Another server may only be out of reach, or not tell: whether the room is open shows as the reader joins it.
        if (![serverOf(target), ...servers].includes(serverName)) {
          return { room_id, ...(isAlias ? { canonical_alias: target } : {}) };
        }
        throw new CoreError({ kind: "Forbidden", message: "the room shows itself only to the people invited to it" });
      }),
    );
  };
  /** Without summaries a room is described as a space's are, or by its address alone: joining it works all the same. */
  const aboutOnOlderServer = async (target: string): Promise<RoomDescription> => {
    const isAlias = target.startsWith("#");
    const room_id = isAlias ? await homeserver.resolveAlias(target) : target;
    const { rooms: described } = await homeserver
      .hierarchy(room_id, { limit: 1, max_depth: 0 })
      .catch(whereRefused(["NotOffered", "NotFound", "Forbidden"], () => ({ rooms: [] })));
    const room = described.find((one) => one.room_id === room_id);
    return room ?? { room_id, ...(isAlias ? { canonical_alias: target } : {}) };
  };

  /**
   * Whether a room's word for an address of its own can be taken: a homeserver lets its people name only what leads there, but
   * anybody can name the address of another one.
   */
  const isNamed = ({ number }: RoomEntry, alias: string): boolean => {
    const { sender, content } = rooms.state(number, "m.room.canonical_alias") ?? {};
    const named = [content?.alias, content?.alt_aliases].flat().includes(alias);
    return named && sender !== undefined && serverOf(sender) === serverOf(alias);
  };
  /** The room to which an address leads, as far as the homeserver soon tells; else one of the reader's that is named so. */
  const roomBehind = async (alias: string): Promise<string | undefined> => {
    const asking = homeserver.resolveAlias(alias).then(
      (roomId) => ({ roomId }),
      whereRefused(["NotFound"], () => ({ roomId: undefined })),
    );
    const told = await Promise.race([asking.catch(() => undefined), pause(ADDRESS_LIMIT_MS, closing)]);
    return told ? told.roomId : [...book.entries.values()].find((entry) => isNamed(entry, alias))?.summary.roomId;
  };

  return {
    createRoom: (name: string, topic: string): Promise<string> =>
      create(name, { ...topicOf(topic), initial_state: [ENCRYPTED] }),
    /** Whoever has its link can join it, and no directory lists it. */
    createSpace: (name: string, topic: string): Promise<string> =>
      create(name, {
        ...topicOf(topic),
        creation_content: { type: "m.space" },
        initial_state: [{ type: "m.room.join_rules", state_key: "", content: { join_rule: "public" } }],
        // Nobody talks in a space itself.
        power_level_content_override: { events_default: 100 },
      }),
    createChannel: (spaceId: string, name: string, access: ChannelAccess, categoryId?: string): Promise<string> =>
      createWithin(spaceId, categoryId ?? spaceId, name, access === "SpaceMembers", {
        initial_state: access === "Invited" ? [ENCRYPTED] : [],
      }),
    createCategory: (spaceId: string, name: string): Promise<string> =>
      createWithin(spaceId, spaceId, name, true, { creation_content: { type: "m.space" } }),

    checkRoomAddress(text: string): void {
      roomAddressOf(text);
    },
    async previewRoom(address: string): Promise<RoomPreview> {
      const room = await about(roomAddressOf(address));
      const { name, alias, ...shown } = seenFromOutside(room);
      return present({ ...shown, displayName: name ?? alias ?? shown.roomId, memberCount: room.num_joined_members });
    },
    async joinRoom(address: string): Promise<JoinedRoom> {
      const { target, via: servers } = roomAddressOf(address);
      const roomId = await arrivals.join(target, servers);
      await arrivals.welcomed(roomId);
      return { roomId, isSpace: book.entries.get(roomId)?.summary.isSpace ?? false };
    },
    async linkedRoom(address: string): Promise<LinkedRoom | undefined> {
      const linked = linkedAddressOf(address);
      if (linked === undefined) return undefined;
      const { target, eventId } = linked;
      const entry = book.joined((target.startsWith("!") ? target : await roomBehind(target)) ?? "");
      if (!entry) return {};
      const { roomId, isSpace } = entry.summary;
      const joined = { roomId, isSpace };
      if (eventId === undefined) return { joined };
      const stored = events.byId(eventId);
      return { joined, message: { ...timelineKeyOf(roomId, stored && threadRootOf(stored)), eventId } };
    },

    async searchDirectory(term?: string, since?: string): Promise<DirectoryPage> {
      const words = term?.trim() ?? "";
      const page = await homeserver.publicRooms(
        present({ limit: DIRECTORY_PAGE, since, filter: words === "" ? undefined : { generic_search_term: words } }),
      );
      return present({
        rooms: page.chunk.map((room) => {
          const { topic, ...shown } = seenFromOutside(room);
          const isJoined = book.joined(shown.roomId) !== undefined;
          return present({ ...shown, topic: topic || undefined, isJoined, joinedCount: room.num_joined_members });
        }),
        next: page.next_batch,
      });
    },
  };
}

/** What a room says of itself to those who are not in it, as far as anybody reads that. */
function seenFromOutside({
  room_id: roomId,
  topic = "",
  avatar_url: picture,
  room_type: type,
  ...room
}: RoomDescription) {
  const [name, alias] = [givenName(room.name), givenName(room.canonical_alias)];
  const face = faceOf(roomId, name ?? alias ?? roomId, picture);
  return { roomId, name, alias, topic: drawableText(topic).trim(), isSpace: type === "m.space", ...face };
}

const topicOf = (topic: string): object => (topic.trim() === "" ? {} : { topic: topic.trim() });
