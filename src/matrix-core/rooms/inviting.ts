import type { PersonFace } from "../../shared/core-port/people.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import type { CoreInviteCandidate } from "../interface.ts";
import type { Content } from "../matrix-event.ts";
import { personFace, profileFace } from "../people/face.ts";
import { whereNotOffered, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { powersIn, rightsOf } from "./power-levels.ts";
import { listedRooms } from "./rail.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";
import { byActivity } from "./room-lists.ts";

const log = new Logger("matrix-core/rooms/inviting");

const SEARCH_LIMIT = 50;
/** How long a view that lists people waits for those whom only the homeserver knows. */
const PATIENCE_MS = 1000;
/** How long an invitation waits for the sync to tell of it. */
const ARRIVAL_LIMIT_MS = 2000;
const USER_ID = /^@[^\s:]+:\S+$/;

export function invitingOperations(context: SessionContext, book: RoomBook) {
  const { homeserver, rooms, userId: ownId } = context;

  const rightsIn = (entry: RoomEntry) => rightsOf(powersIn(rooms, entry.number), ownId);

  /** Conversations of a kind, the one used last first. */
  const conversations = (isGroup: boolean): RoomEntry[] =>
    [...book.entries.values()]
      .filter(({ membership, summary, isReplaced }) => membership === "join" && summary.isDm && !isReplaced)
      .filter(({ summary }) => summary.isGroupDm === isGroup)
      .sort((a, b) => b.lastActivity - a.lastActivity || byActivity(a, b));

  /** Everybody whom the reader writes with, in a conversation of two or in a group. */
  const acquaintances = (): PersonFace[] => {
    const people = new Map<string, PersonFace>();
    for (const { summary } of conversations(false)) {
      const { partnerId, displayName, avatarUrl } = summary;
      if (partnerId !== undefined) people.set(partnerId, personFace(partnerId, displayName, avatarUrl));
    }
    for (const { number } of conversations(true)) {
      for (const { userId, event } of rooms.members(number, "join")) {
        if (!people.has(userId)) people.set(userId, profileFace(userId, event.content));
      }
    }
    people.delete(ownId);
    return [...people.values()];
  };

  /** Those who can't be invited: whoever is there, is invited, or was banned. */
  const isOutside = (roomId: string | undefined): ((person: Pick<PersonFace, "userId">) => boolean) => {
    const room = roomId === undefined ? undefined : rooms.numberOf(roomId);
    if (room === undefined) return () => true;
    return ({ userId }) => !["join", "invite", "ban"].includes(rooms.member(room, userId)?.membership ?? "leave");
  };
  const personCandidate = (person: PersonFace): CoreInviteCandidate => ({ kind: "Person", ...person });

  /** Completes once the room's lists of people have them too. */
  const inviteTo = async (roomId: string, userId: string): Promise<void> => {
    await homeserver.invite(roomId, userId);
    await book.waitFor(() => !isOutside(roomId)({ userId }), ARRIVAL_LIMIT_MS);
  };

  return {
    async peopleToAdd(roomId?: string): Promise<readonly CoreInviteCandidate[]> {
      if (roomId !== undefined) await knowMembers(context, roomId);
      return acquaintances().filter(isOutside(roomId)).map(personCandidate);
    },

    async inviteCandidates(roomId: string): Promise<readonly CoreInviteCandidate[]> {
      await knowMembers(context, roomId);
      const groups = conversations(true).filter((entry) => entry.summary.roomId !== roomId);
      return [
        ...acquaintances().filter(isOutside(roomId)).map(personCandidate),
        ...groups.map(({ summary }): CoreInviteCandidate => {
          const { displayName, avatarIndex, initials, avatarUrl } = summary;
          const face = { displayName, avatarIndex, initials, ...(avatarUrl === undefined ? {} : { avatarUrl }) };
          return { kind: "GroupDirectMessage", roomId: summary.roomId, ...face };
        }),
      ];
    },

    /** The homeserver's directory, and whoever is named by their whole id: the directory does not know everybody. */
    async searchPeople(term: string): Promise<readonly PersonFace[]> {
      const words = term.trim();
      if (words === "") return [];
      // Where profiles are kept from strangers, their owners can be invited all the same.
      const profileOf = (userId: string): Promise<Content> =>
        homeserver.profile(userId).catch(whereRefused(["Forbidden"], () => ({})));
      const named = USER_ID.test(words) ? profileOf(words).catch(() => undefined) : Promise.resolve(undefined);
      const listed = homeserver.searchPeople(words, SEARCH_LIMIT).catch(whereNotOffered(() => []));
      const [results, profile] = await Promise.all([listed, named]);
      const found = results.map((person) => personFace(person.user_id, person.display_name, person.avatar_url));
      if (profile && !found.some((person) => person.userId === words)) {
        found.unshift(profileFace(words, profile));
      }
      return found.filter((person) => person.userId !== ownId);
    },

    /** Whoever is invited to a channel is invited to its space too, where the reader may do that. */
    async invite(roomId: string, userId: string): Promise<void> {
      await inviteTo(roomId, userId);
      const { spaceId } = book.placeOf(roomId) ?? {};
      if (spaceId === undefined) return;
      const space = book.entries.get(spaceId);
      if (space?.membership !== "join" || !rightsIn(space).canInvite) return;
      const membership = rooms.member(space.number, userId)?.membership;
      if (membership === "join" || membership === "invite" || membership === "ban") return;
      await inviteTo(spaceId, userId).catch((error: unknown) => {
        log.debug("a person invited to a channel could not be invited to its space", { error });
      });
    },

    /** The first channel of the space to which the reader may invite, one that is open to its members before others. */
    async landingChannel(spaceId: string): Promise<string | undefined> {
      const mapped = book.spaceOf(spaceId);
      if (!mapped) return undefined;
      const channels = [mapped.children, ...mapped.categories.map((category) => category.children)]
        .flatMap((children) => listedRooms(book, children))
        .filter((channel) => rightsIn(channel).canInvite);
      return (channels.find((channel) => !channel.summary.isPrivate) ?? channels[0])?.summary.roomId;
    },
  };
}

/** Reads the room's member list, if it can be had soon: without it only some members are known. */
export async function knowMembers({ loadMembers }: SessionContext, roomId: string): Promise<void> {
  const loaded = loadMembers(roomId).catch((error: unknown) => {
    log.debug("a member list could not be read", { roomId, error });
  });
  await within(PATIENCE_MS, loaded);
}
