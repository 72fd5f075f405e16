import type { MemberFace, MemberGroups, Role, Verification } from "../../shared/core-port/people.ts";
import type { PersonTrust } from "../crypto/person-trust.ts";
import type { Follower } from "../interface.ts";
import { knowMembers } from "../rooms/inviting.ts";
import { levelOf, type Powers, powersIn, powersOf, ROLE_LEVELS, roleOf } from "../rooms/power-levels.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import { compareNames, compareTexts } from "../rooms/summary.ts";
import type { SessionContext } from "../session/session-context.ts";
import { profileFace } from "./face.ts";
import { verificationOf } from "./profiles.ts";

/** In a larger room nobody's verification is looked up: the list would wait for thousands of answers. */
const MOST_VERIFIED = 300;
/** Members who come one after another are told together: in a second those of a list of thousands, which is long to tell. */
const GATHER_MS = 100;
const GATHER_EACH_MS = 0.2;

/** Follows a room's members in the groups of their roles: those known at once, then the whole list. */
export function followMembers(
  context: SessionContext,
  book: RoomBook,
  trust: PersonTrust,
  roomId: string,
  onMembers: (members: MemberGroups) => void,
): Follower {
  const { rooms, changes, userId: ownId } = context;
  const members = new Map<string, MemberFace>();
  const verifications = new Map<string, Verification>();
  let powers: Powers | undefined;
  let timer: NodeJS.Timeout | undefined;
  let told = "";
  let isOpen = true;

  const room = rooms.numberOf(roomId);
  const isDirect = (): boolean => book.entries.get(roomId)?.summary.isDm ?? false;

  const read = (userId: string, member = room === undefined ? undefined : rooms.member(room, userId)): void => {
    // In a conversation those count who were asked into it; a channel's list holds whoever is there.
    const isThere = member?.membership === "join" || (member?.membership === "invite" && isDirect());
    if (!member || !isThere || (room !== undefined && rooms.isExpectedGone(room, userId))) {
      members.delete(userId);
      return;
    }
    members.set(userId, {
      ...profileFace(userId, member.event.content),
      verification: verifications.get(userId) ?? "NotVerified",
      isCrowned: powersNow().makers.includes(userId) && levelOf(powersNow(), userId) >= ROLE_LEVELS.Admin,
      isReader: userId === ownId,
    });
  };
  const powersNow = (): Powers => {
    powers ??= room === undefined ? powersOf({}, undefined) : powersIn(rooms, room);
    return powers;
  };
  const readAll = (): void => {
    members.clear();
    if (room !== undefined) for (const member of rooms.members(room, "join", "invite")) read(member.userId, member);
  };

  const tell = (): void => {
    timer = undefined;
    if (!isOpen) return;
    const groups = new Map<Role, MemberFace[]>([
      ["Admin", []],
      ["Moderator", []],
      ["Member", []],
    ]);
    for (const member of members.values()) groups.get(roleOf(levelOf(powersNow(), member.userId)))?.push(member);
    const list: MemberGroups = {
      isDirect: isDirect(),
      groups: [...groups]
        .filter(([, group]) => group.length > 0)
        .map(([role, group]) => ({
          role,
          members: group.sort((a, b) => compareNames(a.displayName, b.displayName) || compareTexts(a.userId, b.userId)),
        })),
    };
    const written = JSON.stringify(list);
    if (written === told) return;
    told = written;
    onMembers(list);
  };
  const tellSoon = (): void => {
    timer ??= setTimeout(tell, Math.max(GATHER_MS, members.size * GATHER_EACH_MS));
  };

  const verify = async (userIds: Iterable<string>): Promise<void> => {
    if (members.size > MOST_VERIFIED) return;
    for (const userId of userIds) {
      if (userId === ownId) continue;
      const verification = await verificationOf(trust, userId);
      if (!isOpen) return;
      verifications.set(userId, verification);
      if (members.has(userId)) read(userId);
    }
    tellSoon();
  };

  /** In an encrypted room their identities will be needed anyway. Those that come late are told as changed. */
  const meet = (userIds: readonly string[]): Promise<void> => {
    const isEncrypted = rooms.room(roomId)?.encryption !== undefined;
    if (isEncrypted && members.size <= MOST_VERIFIED) void trust.learn(userIds);
    return verify(userIds);
  };

  const unfollow = changes.follow((step) => {
    const change = step.rooms.get(roomId);
    if (!change) return;
    const people = change.state.filter(({ type }) => type === "m.room.member").map(({ state_key }) => state_key);
    const rightsChanged = change.state.some(({ type }) => type === "m.room.power_levels");
    if (rightsChanged) {
      powers = undefined;
      readAll();
    } else for (const userId of people) read(userId);
    if (rightsChanged || people.length > 0) tellSoon();
    const news = people.filter((userId) => members.has(userId) && !verifications.has(userId));
    if (news.length > 0) void meet(news);
  });
  const untrust = trust.follow((userIds) => void verify(userIds.filter((userId) => members.has(userId))));

  readAll();
  tell();
  void knowMembers(context, roomId).then(() => {
    if (!isOpen) return;
    readAll();
    tell();
    return meet([...members.keys()]);
  });
  return {
    close() {
      isOpen = false;
      clearTimeout(timer);
      unfollow();
      untrust();
    },
  };
}
