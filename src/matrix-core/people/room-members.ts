import type { MemberFace, MemberGroups, Verification } from "../../shared/core-port/people.ts";
import { nameToldApart, profileFace } from "../events/face.ts";
import { isFriendsName } from "../events/friends.ts";
import { levelOf, type Powers, powersIn, powersOf, ROLE_LEVELS, roleOf } from "../events/power-levels.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Member } from "../storage/room-store.ts";
import { inOrder } from "./member-order.ts";

/** So many at once are read quicker with all the others than one by one. */
const MANY = 500;

/** The members of one room as the store has them, sorted by names within the groups of the roles. */
export function roomMembers({ rooms, userId: ownId }: SessionContext, book: RoomBook, roomId: string) {
  /** In the order of the last list, so that the next one is hardly any work to sort. */
  let faces = new Map<string, MemberFace>();
  const verifications = new Map<string, Verification>();
  let isDirect = false;
  /** All have to be read anew before there can be a list. */
  let isOutdated = true;
  /** None while something has changed since. */
  let list: MemberGroups | undefined;

  /** The next list is another one even where it has the same people. */
  const outdate = (): void => {
    isOutdated = true;
    list = undefined;
  };

  const put = (userId: string, face: MemberFace | undefined): void => {
    if (isSame(faces.get(userId), face)) return;
    list = undefined;
    if (face) faces.set(userId, face);
    else faces.delete(userId);
  };

  const read = (userId: string, member: Member | undefined, powers: Powers): void => {
    // In a conversation those count who were asked into it; a channel's list holds whoever is there.
    const isThere = member?.membership === "join" || (member?.membership === "invite" && isDirect);
    if (!member || !isThere) {
      put(userId, undefined);
      return;
    }
    const face = profileFace(userId, member.event.content);
    const isReader = userId === ownId;
    const isTaken = !isReader && isFriendsName(rooms, face.displayName, userId);
    put(userId, {
      ...face,
      displayName: nameToldApart(face.displayName, userId, isTaken),
      verification: verifications.get(userId) ?? "NotVerified",
      isCrowned: powers.makers.includes(userId) && levelOf(powers, userId) >= ROLE_LEVELS.Admin,
      isReader,
    });
  };

  const readAll = (): void => {
    isOutdated = false;
    const room = rooms.numberOf(roomId);
    if (room === undefined) return;
    const powers = powersIn(rooms, room);
    const gone = new Set(faces.keys());
    for (const member of rooms.shownMembers(room, "join", "invite")) {
      gone.delete(member.userId);
      read(member.userId, member, powers);
    }
    for (const userId of gone) put(userId, undefined);
  };

  const sorted = (): MemberGroups => {
    const room = rooms.numberOf(roomId);
    const powers = room === undefined ? powersOf({}, undefined) : powersIn(rooms, room);
    const groups = inOrder(faces.values(), (userId) => roleOf(levelOf(powers, userId)));
    // Faces that lie in memory as they are sorted are written for the page in a third of the time.
    const written = JSON.parse(JSON.stringify({ isDirect, groups })) as MemberGroups;
    faces = new Map(written.groups.flatMap((group) => group.members).map((face) => [face.userId, face]));
    return written;
  };

  return {
    get count() {
      return faces.size;
    },
    get userIds(): readonly string[] {
      return [...faces.keys()];
    },
    has: (userId: string): boolean => faces.has(userId),
    /** Whether there may be another list than the last one. */
    get mayDiffer() {
      return isOutdated || !list;
    },

    /** The members as their list shows them; while nothing has changed, that is one and the same object. */
    list(): MemberGroups {
      const isDirectNow = book.entries.get(roomId)?.summary.isDm ?? false;
      if (isDirectNow !== isDirect) {
        isDirect = isDirectNow;
        outdate();
      }
      if (isOutdated) readAll();
      list ??= sorted();
      return list;
    },

    /** Takes in what a step changed, and gives the members among it of whom nobody knows whether they are verified. */
    take({ room, state }: RoomChange): readonly string[] {
      const people = state.filter(({ type }) => type === "m.room.member").map(({ state_key }) => state_key);
      // Nobody tells who is no longer known of a room that the reader has left.
      const isAway = people.includes(ownId) && rooms.room(roomId)?.membership !== "join";
      if (state.some(({ type }) => type === "m.room.power_levels")) outdate();
      else if (isAway || people.length > MANY) isOutdated = true;
      else if (people.length > 0 && !isOutdated) {
        const powers = powersIn(rooms, room);
        for (const userId of people) read(userId, rooms.shownMember(room, userId), powers);
      }
      if (people.length > MANY) return [];
      const isThere = (userId: string): boolean =>
        rooms.member(room, userId)?.membership === "join" || faces.has(userId);
      return people.filter((userId) => isThere(userId) && !verifications.has(userId));
    },

    verified(userId: string, verification: Verification): void {
      verifications.set(userId, verification);
      const face = faces.get(userId);
      if (face) put(userId, { ...face, verification });
    },
  };
}

function isSame(one: MemberFace | undefined, other: MemberFace | undefined): boolean {
  if (!one || !other) return one === other;
  const names = Object.keys(other) as (keyof MemberFace)[];
  return names.length === Object.keys(one).length && names.every((name) => one[name] === other[name]);
}
