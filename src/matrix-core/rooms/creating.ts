import { CoreError } from "../../shared/core-error.ts";
import { present } from "../../shared/core-port/present.ts";
import type { DirectoryPage, JoinedRoom, RoomPreview } from "../../shared/core-port/rooms.ts";
import { Logger } from "../../shared/log.ts";
import { record } from "../matrix-event.ts";
import { faceOf, givenName } from "../people/face.ts";
import type { PublicRoom } from "../session/answers.ts";
import { whereNotOffered, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeState, writeState } from "../sync/own-step.ts";
import { drawableText } from "../text/drawable.ts";
import { unknownHere } from "../unknown-here.ts";
import { type RoomAddress, roomAddressOf } from "./address.ts";
import { ENCRYPTED } from "./direct-messages.ts";
import { serverOf } from "./links.ts";
import type { Arrivals } from "./membership.ts";
import { ownLevels, powersIn } from "./power-levels.ts";
import type { RoomBook } from "./room-book.ts";

const log = new Logger("matrix-core/rooms/creating");

const DIRECTORY_PAGE = 30;
const POWER_LEVELS = "m.room.power_levels";

/** How a homeserver describes a room; an older one may know no more than its id. */
type RoomDescription = Pick<PublicRoom, "room_id"> & Partial<PublicRoom>;

/** Making rooms and spaces, and finding those of others by their address or in the directory. */
export function creatingOperations(context: SessionContext, book: RoomBook, arrivals: Arrivals) {
  const { homeserver, rooms, serverName, userId } = context;
  const via = [serverName];

  const create = async (name: string, options: object): Promise<string> => {
    const body = { name: name.trim(), preset: "private_chat", visibility: "private", ...options };
    return (await homeserver.createRoom(body)).room_id;
  };
  /** Completes once the lists know the room by its name. */
  const named = async (roomId: string, name: string): Promise<string> => {
    await arrivals.arrived(roomId);
    await arrivals.until(() => book.entries.get(roomId)?.summary.displayName === name.trim());
    return roomId;
  };

  /** Whoever leads a space leads what is made in it. */
  const shareRoles = async (space: number, roomId: string): Promise<void> => {
    const powers = powersIn(rooms, space);
    // The reader's own place in what they made is for the homeserver to say.
    const { [userId]: _, ...others } = ownLevels(powers);
    if (Object.keys(others).length === 0) return;
    await changeState(context, roomId, POWER_LEVELS, "", (levels) => ({
      ...levels,
      users: { ...others, ...record(levels.users) },
    }));
  };

  /** Makes something that a space lists. Its members may join it, or only those who are invited. */
  const createWithin = async (
    spaceId: string,
    listId: string,
    name: string,
    isForMembers: boolean,
    options: { readonly initial_state?: readonly object[]; readonly creation_content?: object },
  ): Promise<string> => {
    const space = book.entries.get(spaceId);
    if (space?.membership !== "join") throw unknownHere("space");
    const mapped = book.spaceOf(spaceId);
    if (listId !== spaceId && !mapped?.categories.some((category) => category.spaceId === listId)) {
      throw new CoreError({ kind: "InvalidSetting", message: "the category is not in the space" });
    }
    const allow = [{ type: "m.room_membership", room_id: spaceId }];
    const joining = isForMembers ? { join_rule: "restricted", allow } : { join_rule: "invite" };
    const roomId = await book.whileMaking(async () => {
      const made = await create(name, {
        ...options,
        initial_state: [
          ...(options.initial_state ?? []),
          { type: "m.room.join_rules", state_key: "", content: joining },
          { type: "m.space.parent", state_key: listId, content: { via, canonical: true } },
        ],
      });
      const child = { via, ...(isForMembers ? { suggested: true } : {}) };
      try {
        await writeState(context, listId, "m.space.child", made, child);
      } catch (error) {
        // Outside of its space nobody would find it, and the next try makes another one.
        await homeserver.leaveRoom(made).catch(() => undefined);
        throw error;
      }
      return made;
    });
    await shareRoles(space.number, roomId).catch((error: unknown) => {
      log.warn("the roles of a space could not be taken over", { spaceId, roomId, error });
    });
    return named(roomId, name);
  };

  /** What the homeserver tells of a room that the reader may not be in. */
  const about = async ({ target, via: servers }: RoomAddress): Promise<RoomDescription> => {
    const isOfServer = target.startsWith("!") && target.includes(":");
    const through = servers.length === 0 && isOfServer ? [serverOf(target)] : servers;
    const described = homeserver.roomSummary(target, through).catch(whereNotOffered(() => aboutOnOlderServer(target)));
    if (!target.startsWith("!")) return described;
    // Nobody makes up an id. It came with a link, to a room that hides from whoever isn't invited.
    return described.catch(
      whereRefused(["NotFound"], () => {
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

  return {
    async createRoom(name: string, topic: string): Promise<string> {
      const make = () => create(name, { ...topicOf(topic), initial_state: [ENCRYPTED] });
      return named(await book.whileMaking(make), name);
    },
    async createSpace(name: string, topic: string): Promise<string> {
      const make = () =>
        create(name, {
          ...topicOf(topic),
          creation_content: { type: "m.space" },
          // Nobody talks in a space itself.
          power_level_content_override: { events_default: 100 },
        });
      return named(await book.whileMaking(make), name);
    },
    createChannel: (spaceId: string, name: string, invitedOnly: boolean, categoryId?: string): Promise<string> =>
      createWithin(spaceId, categoryId ?? spaceId, name, !invitedOnly, {
        initial_state: invitedOnly ? [ENCRYPTED] : [],
      }),
    createCategory: (spaceId: string, name: string): Promise<string> =>
      createWithin(spaceId, spaceId, name, true, { creation_content: { type: "m.space" } }),

    checkRoomAddress(text: string): void {
      roomAddressOf(text);
    },
    async previewRoom(address: string): Promise<RoomPreview> {
      const room = await about(roomAddressOf(address));
      const { room_id: roomId, name, canonical_alias: alias, topic, avatar_url: picture } = room;
      const displayName = givenName(name) ?? givenName(alias) ?? roomId;
      return present({
        roomId,
        displayName,
        topic: drawnTopic(topic),
        memberCount: room.num_joined_members,
        isSpace: room.room_type === "m.space",
        ...faceOf(roomId, displayName, picture),
      });
    },
    async joinRoom(address: string): Promise<JoinedRoom> {
      const { target, via: servers } = roomAddressOf(address);
      const roomId = await arrivals.join(target, servers);
      await arrivals.welcomed(roomId);
      return { roomId, isSpace: book.entries.get(roomId)?.summary.isSpace ?? false };
    },

    async searchDirectory(term?: string, since?: string): Promise<DirectoryPage> {
      const words = term?.trim() ?? "";
      const page = await homeserver.publicRooms(
        present({ limit: DIRECTORY_PAGE, since, filter: words === "" ? undefined : { generic_search_term: words } }),
      );
      return present({
        rooms: page.chunk.map(({ room_id: roomId, topic, avatar_url: picture, ...room }) => {
          const [name, alias] = [givenName(room.name), givenName(room.canonical_alias)];
          return present({
            roomId,
            name,
            alias,
            topic: drawnTopic(topic) || undefined,
            ...faceOf(roomId, name ?? alias ?? roomId, picture),
            isSpace: room.room_type === "m.space",
            isJoined: book.entries.get(roomId)?.membership === "join",
            joinedCount: room.num_joined_members,
          });
        }),
        next: page.next_batch,
      });
    },
  };
}

/** What a room says of itself to those who are not in it, as far as anybody reads that. */
const drawnTopic = (topic = ""): string => drawableText(topic).trim();

const topicOf = (topic: string): object => (topic.trim() === "" ? {} : { topic: topic.trim() });
