import type { MemberFace, MemberGroups, Verification } from "../../shared/core-port/people.ts";
import { Listeners } from "../../shared/listeners.ts";
import type { PersonTrust } from "../crypto/person-trust.ts";
import { profileFace } from "../events/face.ts";
import { levelOf, type Powers, powersIn, powersOf, ROLE_LEVELS, roleOf } from "../events/power-levels.ts";
import type { Follower } from "../interface.ts";
import { knowMembers } from "../rooms/inviting.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { SessionContext } from "../session/session-context.ts";
import { inOrder } from "./member-order.ts";
import { verificationOf } from "./profiles.ts";

/** In a larger room nobody's verification is looked up: the list would wait for thousands of answers. */
const MOST_VERIFIED = 300;
/** Members who come one after another are told together: in a second those of a list of thousands, which is long to tell. */
const GATHER_MS = 100;
const GATHER_EACH_MS = 0.2;

/** Of so many rooms the members stay in order for when they are looked at again: to read and sort 30,000 takes a second. */
const MOST_KEPT = 5;
/** So many at once are read quicker with all the others than one by one. */
const MANY = 500;

interface MemberList {
  readonly isFollowed: () => boolean;
  follow(onMembers: (members: MemberGroups) => void): Follower;
  close(): void;
}

/** The member lists of the rooms that are looked at, each sorted by names within the groups of the roles. */
export function keepMembers(context: SessionContext, book: RoomBook, trust: PersonTrust) {
  const lists = new Map<string, MemberList>();
  return {
    /** Follows a room's members in the groups of their roles: those known at once, then the whole list. */
    follow(roomId: string, onMembers: (members: MemberGroups) => void): Follower {
      const list = lists.get(roomId) ?? openMembers(context, book, trust, roomId);
      lists.delete(roomId);
      lists.set(roomId, list);
      for (const [oldest, old] of lists) {
        if (lists.size <= MOST_KEPT) break;
        if (old.isFollowed() || old === list) continue;
        old.close();
        lists.delete(oldest);
      }
      return list.follow(onMembers);
    },
    close(): void {
      for (const list of lists.values()) list.close();
    },
  };
}

function openMembers(context: SessionContext, book: RoomBook, trust: PersonTrust, roomId: string): MemberList {
  const { rooms, changes, userId: ownId } = context;
  const followers = new Listeners<[members: MemberGroups]>();
  /** In the order of the last list, so that the next one is hardly any work to sort. */
  let members = new Map<string, MemberFace>();
  const verifications = new Map<string, Verification>();
  let powers: Powers | undefined;
  let timer: NodeJS.Timeout | undefined;
  /** None while something has changed since. */
  let list: MemberGroups | undefined;
  /** All have to be read anew before there can be a list. */
  let isOutdated = true;

  const isDirect = (): boolean => book.entries.get(roomId)?.summary.isDm ?? false;
  let wasDirect = isDirect();

  const put = (userId: string, face: MemberFace | undefined): void => {
    if (isSame(members.get(userId), face)) return;
    list = undefined;
    if (face) members.set(userId, face);
    else members.delete(userId);
  };
  const read = (room: number, userId: string, member = rooms.member(room, userId)): void => {
    // In a conversation those count who were asked into it; a channel's list holds whoever is there.
    const isThere = member?.membership === "join" || (member?.membership === "invite" && wasDirect);
    if (!member || !isThere || rooms.isExpectedGone(room, userId)) {
      put(userId, undefined);
      return;
    }
    powers ??= powersIn(rooms, room);
    put(userId, {
      ...profileFace(userId, member.event.content),
      verification: verifications.get(userId) ?? "NotVerified",
      isCrowned: powers.makers.includes(userId) && levelOf(powers, userId) >= ROLE_LEVELS.Admin,
      isReader: userId === ownId,
    });
  };
  const readAll = (): void => {
    isOutdated = false;
    const room = rooms.numberOf(roomId);
    if (room === undefined) return;
    const gone = new Set(members.keys());
    for (const member of rooms.members(room, "join", "invite")) {
      gone.delete(member.userId);
      read(room, member.userId, member);
    }
    for (const userId of gone) put(userId, undefined);
  };

  const listNow = (): MemberGroups => {
    if (wasDirect !== isDirect()) {
      wasDirect = isDirect();
      isOutdated = true;
      list = undefined;
    }
    if (isOutdated) readAll();
    if (list) return list;
    const now = powers ?? powersOf({}, undefined);
    const groups = inOrder(members.values(), (userId) => roleOf(levelOf(now, userId)));
    const sorted: MemberGroups = { isDirect: wasDirect, groups };
    // Faces that lie in memory as they are sorted are written for the page in a third of the time.
    list = JSON.parse(JSON.stringify(sorted)) as MemberGroups;
    members = new Map(list.groups.flatMap((group) => group.members).map((member) => [member.userId, member]));
    return list;
  };
  const tell = (): void => {
    clearTimeout(timer);
    timer = undefined;
    const told = list;
    const now = listNow();
    if (now !== told) followers.tell(now);
  };
  const tellSoon = (): void => {
    if (!followers.isEmpty) timer ??= setTimeout(tell, Math.max(GATHER_MS, members.size * GATHER_EACH_MS));
  };

  const verify = async (userIds: Iterable<string>): Promise<void> => {
    if (members.size > MOST_VERIFIED) return;
    for (const userId of userIds) {
      if (userId === ownId) continue;
      const verification = await verificationOf(trust, userId);
      if (followers.isEmpty) return;
      verifications.set(userId, verification);
      const member = members.get(userId);
      if (member) put(userId, { ...member, verification });
    }
    if (!list) tellSoon();
  };

  /** In an encrypted room their identities will be needed anyway. Those that come late are told as changed. */
  const meet = (userIds: readonly string[]): Promise<void> => {
    const isEncrypted = rooms.room(roomId)?.encryption !== undefined;
    if (isEncrypted && members.size <= MOST_VERIFIED) void trust.learn(userIds);
    return verify(userIds);
  };

  const unfollow = changes.follow((step) => {
    const change = step.rooms.get(roomId);
    if (!change || isOutdated) return;
    const people = change.state.filter(({ type }) => type === "m.room.member").map(({ state_key }) => state_key);
    const rightsChanged = change.state.some(({ type }) => type === "m.room.power_levels");
    if (rightsChanged) [powers, list] = [undefined, undefined];
    // Nobody tells who is no longer known of a room that the reader has left.
    const isAway = people.includes(ownId) && rooms.room(roomId)?.membership !== "join";
    if (rightsChanged || isAway || people.length > MANY) isOutdated = true;
    else for (const userId of people) read(change.room, userId);
    if (isOutdated || !list) tellSoon();
    const news = people.filter((userId) => members.has(userId) && !verifications.has(userId));
    if (news.length > 0 && !followers.isEmpty) void meet(news);
  });
  const untrust = trust.follow((userIds) => {
    if (!followers.isEmpty) void verify(userIds.filter((userId) => members.has(userId)));
  });

  return {
    isFollowed: () => !followers.isEmpty,
    follow(onMembers) {
      tell();
      const leave = followers.add(onMembers);
      let isOpen = true;
      onMembers(listNow());
      void knowMembers(context, roomId).then(() => {
        if (!isOpen) return undefined;
        tell();
        return meet([...members.keys()]);
      });
      return {
        close() {
          isOpen = false;
          leave();
        },
      };
    },
    close() {
      clearTimeout(timer);
      unfollow();
      untrust();
    },
  };
}

function isSame(one: MemberFace | undefined, other: MemberFace | undefined): boolean {
  if (!one || !other) return one === other;
  const names = Object.keys(other) as (keyof MemberFace)[];
  return names.length === Object.keys(one).length && names.every((name) => one[name] === other[name]);
}
