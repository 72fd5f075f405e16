import { CoreError } from "../../shared/core-error.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import type { InviteCandidate } from "../../shared/core-port/rooms.ts";
import { folded } from "../../shared/folded.ts";
import { Logger } from "../../shared/log.ts";
import { isFoundByHomeserver, isWholeId, nearest, personDistance, personWords } from "../../shared/name-distance.ts";
import { within } from "../../shared/within.ts";
import { atOnce } from "../at-once.ts";
import { personFace, profileFace } from "../events/face.ts";
import { powersIn, rightsOf } from "../events/power-levels.ts";
import type { Content, MatrixEvent } from "../matrix-event.ts";
import { type Errand, openErrands } from "../session/errands.ts";
import {
  type HomeserverError,
  whereNotOffered,
  whereRefused,
  whereRefusedForGood,
} from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { learnMember } from "../sync/own-step.ts";
import { type Invitations, outermost } from "./invitations.ts";
import type { PeopleOfRooms } from "./people-of-rooms.ts";
import { roomsOfSpace } from "./rail.ts";
import type { RoomBook } from "./room-book.ts";
import type { RoomEntry } from "./room-entry.ts";
import { byActivity, isShown } from "./room-lists.ts";
import { sharedRoomIds } from "./shared-rooms.ts";
import { listsOf } from "./space-map.ts";
import { putOut, toldMembership } from "./standing.ts";

const log = new Logger("matrix-core/rooms/inviting");

const SEARCH_LIMIT = 50;
/** How long a view that lists people waits for those whom only the homeserver knows. */
const PATIENCE_MS = 1000;
/** A revocation asks for so many channels at once whether somebody is invited there. */
const ASKED_AT_ONCE = 5;

/** An invitation that is taken back. */
interface Revocation {
  readonly roomId: string;
  readonly userId: string;
  readonly reason?: string;
}

export function invitingOperations(
  context: SessionContext,
  book: RoomBook,
  people: PeopleOfRooms,
  invitations: Invitations,
) {
  const { homeserver, rooms, userId: ownId } = context;

  const rightsIn = (entry: RoomEntry) => rightsOf(powersIn(rooms, entry.number), ownId);

  /** Conversations of a kind, the one used last first. */
  const conversations = (isGroup: boolean): RoomEntry[] =>
    [...book.entries.values()]
      .filter((entry) => isShown(entry) && entry.summary.isDm && entry.summary.isGroupDm === isGroup)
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
    return [...people.values()];
  };

  /** Whether somebody can be invited to a room; to a new one everybody else can. */
  const isOutside =
    (roomId: string | undefined) =>
    ({ userId }: Pick<PersonFace, "userId">): boolean =>
      userId !== ownId && (roomId === undefined || invitations.canInvite({ roomId, userId }));
  const personCandidate = (person: PersonFace): InviteCandidate => ({ kind: "Person", ...person });

  /** Who is in the reader's rooms. No homeserver is asked. */
  const knownPeople = async (term: string, roomId?: string): Promise<readonly PersonFace[]> => {
    const distanceOf = personDistance(folded(term.trim()));
    return nearest(await people(), (person) => distanceOf(person.words))
      .filter(isOutside(roomId))
      .slice(0, SEARCH_LIMIT)
      .map(({ userId, name, picture }) => personFace(userId, name, picture));
  };

  /**
   * Where somebody stops being invited with an invitation. Those to a space and to its channels were sent together and go
   * together, the space's first. Whoever is in the space already, or was invited there before they were to a private
   * channel, loses the one alone.
   */
  const revokedWith = async (errand: Errand, { roomId, userId }: Revocation): Promise<readonly string[]> => {
    const space = book.spaceOf(outermost(book, roomId));
    if (!space) return [roomId];
    const [toSpace, toRoom] = [space.spaceId, roomId].map((id) => rooms.member(rooms.ensure(id), userId)?.event);
    const isAdded =
      book.entries.get(roomId)?.summary.isPrivate === true &&
      toSpace?.content.membership === "invite" &&
      toSpace.origin_server_ts < (toRoom?.origin_server_ts ?? 0);
    if (isAdded) return [roomId];
    const channels = roomsOfSpace(book, space).map(({ summary }) => summary.roomId);
    const places = [...new Set([...listsOf(space), ...channels])].filter(book.joined);
    const someAtOnce = atOnce(ASKED_AT_ONCE);
    const memberships = await Promise.all(places.map((id) => someAtOnce(() => toldMembership(errand, id, userId))));
    if (memberships[0] === "join") return [roomId];
    return places.filter((id, index) => id === roomId || memberships[index] === "invite");
  };
  const revoke = async (revocation: Revocation, errand: Errand): Promise<void> => {
    const { roomId, userId, reason } = revocation;
    // The same request would put them out again.
    if (rooms.memberIn(roomId, userId)?.membership === "join") {
      throw new CoreError({ kind: "NotAllowed", message: "they have joined with it already" });
    }
    // One that is on its way yet would come after this.
    await invitations.takeBack(roomId, userId);
    const places = await revokedWith(errand, revocation);
    if (errand.cause === "Left" && (await toldMembership(errand, places[0] ?? roomId, userId)) === "invite") return;
    const refusals: HomeserverError[] = [];
    const noteRefusal = whereRefusedForGood((refusal) => void refusals.push(refusal));
    for (const id of places) await putOut(errand, id, userId, reason).then(errand.begin, noteRefusal);
    if (refusals.length > 0) throw refusals[0];
  };
  const invitationOf = (roomId: string, userId: string): MatrixEvent | undefined => {
    const member = rooms.memberIn(roomId, userId);
    return member?.membership === "invite" ? member.event : undefined;
  };
  const revocations = openErrands<Revocation>(context, "revocations", {
    looksBack: true,
    about: ({ roomId, userId }) => `${userId} ${roomId}`,
    learn: learnMember(context),
    // Somebody may have invited them again since.
    stands: ({ roomId, userId }) => invitationOf(roomId, userId)?.event_id,
    isDecision: ({ roomId, userId }) => invitationOf(roomId, userId) !== undefined,
    work: revoke,
  });

  return {
    async peopleToAdd(roomId?: string): Promise<readonly InviteCandidate[]> {
      if (roomId !== undefined) await knowMembers(context, roomId);
      return acquaintances().filter(isOutside(roomId)).map(personCandidate);
    },

    async inviteCandidates(roomId: string): Promise<readonly InviteCandidate[]> {
      await knowMembers(context, roomId);
      const groups = conversations(true).filter((entry) => entry.summary.roomId !== roomId);
      return [
        ...acquaintances().filter(isOutside(roomId)).map(personCandidate),
        ...groups.map(({ summary }): InviteCandidate => {
          const { displayName, avatarIndex, initials, avatarUrl } = summary;
          const face = present({ displayName, avatarIndex, initials, avatarUrl });
          return { kind: "GroupDirectMessage", roomId: summary.roomId, ...face };
        }),
      ];
    },

    knownPeople,

    /**
     * Who is in the reader's rooms or in the homeserver's directory, and whoever is named by their whole id: the directory
     * does not know everybody, nor that Zoë is found by "zoe".
     */
    async searchPeople(term: string, roomId?: string): Promise<readonly PersonFace[]> {
      const words = term.trim();
      if (words === "") return [];
      // Whose profile is kept from strangers, or lies on a server that doesn't answer, can be invited all the same.
      const profileOf = (userId: string): Promise<Content> =>
        homeserver.profile(userId).catch(whereRefused(["Forbidden", "OtherServer"], () => ({})));
      const named = isWholeId(words) ? profileOf(words).catch(() => undefined) : Promise.resolve(undefined);
      const directory = homeserver.searchPeople(words, SEARCH_LIMIT).catch(whereNotOffered(() => []));
      const [results, profile] = await Promise.all([directory, named]);
      const isByHomeserver = isFoundByHomeserver(folded(words));
      const listed = results
        .map((person) => personFace(person.user_id, person.display_name, person.avatar_url))
        .filter((person) => !isByHomeserver(personWords(person.userId, person.displayName)));
      const found = [
        ...(profile ? [profileFace(words, profile)] : []),
        ...(await knownPeople(words, roomId)),
        ...listed,
      ];
      return [...new Map(found.map((person) => [person.userId, person])).values()].filter(isOutside(roomId));
    },

    async spacesToInviteTo(userId: string): Promise<readonly string[]> {
      const open = book.spaces
        .flatMap(({ spaceId }) => book.joined(spaceId) ?? [])
        .filter((space) => rightsIn(space).canInvite)
        .map(({ summary }) => summary.roomId)
        .filter((spaceId) => isOutside(spaceId)({ userId }));
      const isKnown = (spaceId: string): boolean =>
        rooms.room(spaceId)?.wholeMembers === true || rooms.memberIn(spaceId, userId) !== undefined;
      if (open.every(isKnown)) return open;
      const shared = await sharedRoomIds(context, userId);
      return open.filter((spaceId) => !shared.has(spaceId));
    },
    async invite(roomId: string, userId: string): Promise<void> {
      // What is left of an earlier revocation would take this one back.
      const space = outermost(book, roomId);
      await revocations.drop((earlier) => earlier.userId === userId && outermost(book, earlier.roomId) === space);
      await invitations.invite({ roomId, userId });
    },
    revokeInvitation: (roomId: string, userId: string, reason?: string): Promise<void> =>
      revocations.run(present({ roomId, userId, reason })),

    /** The first channel of the space to which the reader may invite, one that is open to its members before others. */
    async landingChannel(spaceId: string): Promise<string | undefined> {
      const mapped = book.spaceOf(spaceId);
      if (!mapped) return undefined;
      const channels = roomsOfSpace(book, mapped).filter((channel) => rightsIn(channel).canInvite);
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
