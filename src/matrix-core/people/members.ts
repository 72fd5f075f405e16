import type { MemberGroups } from "../../shared/core-port/people.ts";
import { Listeners } from "../../shared/listeners.ts";
import { backgroundWork } from "../background-work.ts";
import type { PersonTrust } from "../crypto/person-trust.ts";
import type { Follower } from "../interface.ts";
import { knowMembers } from "../rooms/inviting.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { SessionContext } from "../session/session-context.ts";
import { roomMembers } from "./room-members.ts";

/** In a larger room nobody's verification is looked up: the list would wait for thousands of answers. */
const MOST_VERIFIED = 300;
/** A larger room's members, which are megabytes, are read again only as it is opened anew: each tunnel makes a gap on a train. */
const MOST_READ_AGAIN = 1000;
/** Members who come one after another are told together: in a second those of a list of thousands, which is long to tell. */
const GATHER_MS = 100;
const GATHER_EACH_MS = 0.2;

/** Of so many rooms the members stay in order for when they are looked at again: to read and sort 30,000 takes a second. */
const MOST_KEPT = 5;

/** The member lists of the rooms that are looked at, each sorted by names within the groups of the roles. */
export function keepMembers(context: SessionContext, book: RoomBook, trust: PersonTrust) {
  const lists = new Map<string, ReturnType<typeof openMembers>>();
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

function openMembers(context: SessionContext, book: RoomBook, trust: PersonTrust, roomId: string) {
  const { rooms, changes, userId: ownId } = context;
  const followers = new Listeners<[members: MemberGroups]>();
  const members = roomMembers(context, book, roomId);
  let told: MemberGroups | undefined;
  let timer: NodeJS.Timeout | undefined;

  const tell = (): void => {
    clearTimeout(timer);
    timer = undefined;
    const list = members.list();
    if (list === told) return;
    told = list;
    followers.tell(list);
  };
  const tellSoon = (): void => {
    if (followers.isEmpty || !members.mayDiffer) return;
    timer ??= setTimeout(tell, Math.max(GATHER_MS, members.count * GATHER_EACH_MS));
  };

  const verify = async (userIds: readonly string[]): Promise<void> => {
    if (members.count > MOST_VERIFIED) return;
    for (const userId of userIds) {
      if (userId === ownId) continue;
      const verification = await trust.verificationOf(userId);
      if (followers.isEmpty) return;
      members.verified(userId, verification);
    }
    tellSoon();
  };
  /** In an encrypted room their identities will be needed anyway. Those that come late are told as changed. */
  const meet = (userIds: readonly string[]): Promise<void> => {
    const isEncrypted = rooms.room(roomId)?.encryption !== undefined;
    if (isEncrypted && members.count <= MOST_VERIFIED) void trust.learn(userIds);
    return verify(userIds);
  };

  /** Nobody tells who came and went in a gap of the sync. Without an answer it is asked again. */
  const readAll = backgroundWork("reading a room's members", context.closing, async () => {
    if (!followers.isEmpty) await context.loadMembers(roomId);
  });
  const unfollow = changes.follow((step) => {
    const change = step.rooms.get(roomId);
    if (!change) return;
    if (change.gap && members.count <= MOST_READ_AGAIN) readAll();
    const strangers = members.take(change);
    tellSoon();
    if (strangers.length > 0 && !followers.isEmpty) void meet(strangers);
  });
  const untrust = trust.follow((userIds) => {
    if (!followers.isEmpty) void verify(userIds.filter((userId) => members.has(userId)));
  });

  return {
    isFollowed: (): boolean => !followers.isEmpty,
    follow(onMembers: (members: MemberGroups) => void): Follower {
      tell();
      const leave = followers.add(onMembers);
      let isOpen = true;
      onMembers(members.list());
      readAll();
      void knowMembers(context, roomId).then(() => {
        if (!isOpen) return undefined;
        tell();
        return meet(members.userIds);
      });
      return {
        close() {
          isOpen = false;
          leave();
        },
      };
    },
    close(): void {
      clearTimeout(timer);
      unfollow();
      untrust();
    },
  };
}
