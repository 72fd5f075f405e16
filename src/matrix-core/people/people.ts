/*
 * Joins the services for the reader's profile, status, presence, members and space profiles into a
 * single set of operations, and adds two lists of its own: friends and ignored people. Friends are
 * worked out anew from the room book, while ignored people live in account data and are told again
 * when that data changes. The services start at once with the features known so far; better ones
 * are read after the first sync and reach the services through a shared variable. Whoever calls
 * this must call the returned close, which ends the subscriptions made here and closes the
 * services.
 */
import type { CustomStatusLimits, Friend } from "../../shared/core-port/people.ts";
import { Logger } from "../../shared/log.ts";
import type { PersonTrust } from "../crypto/person-trust.ts";
import { personFace } from "../events/face.ts";
import { IGNORED, ignoredPeople } from "../events/ignored.ts";
import type { Follower } from "../interface.ts";
import { type Content, record } from "../matrix-event.ts";
import { followValue } from "../rooms/rail.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { RoomEntry } from "../rooms/room-entry.ts";
import { openErrands } from "../session/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import { changeAccountData, showAccountData } from "../sync/own-step.ts";
import { compareNames, compareTexts } from "../text/name-order.ts";
import { told } from "../told.ts";
import { STATUS_LIMITS } from "./custom-status.ts";
import { keepMembers } from "./members.ts";
import { keepOwnStatus } from "./own-status.ts";
import { watchPresence } from "./presence.ts";
import { openProfiles, profileOperations } from "./profiles.ts";
import { keepRoomProfiles } from "./room-profiles.ts";
import { knownFeatures, readFeatures } from "./server-features.ts";
import { keepSpaceProfiles, spaceProfileOperations } from "./space-profiles.ts";

const log = new Logger("matrix-core/people/people");

interface Ignoring {
  readonly userId: string;
  readonly isIgnored: boolean;
}

/** The reader's own profile and status, and the people around them. */
export function startPeople(context: SessionContext, book: RoomBook, trust: PersonTrust) {
  const { rooms, changes, synced, closing } = context;
  // The services get a function that reads this variable, not its value. Handing over the value
  // would leave them with the features known at the start, even after the homeserver's answer has
  // come.
  let features = knownFeatures(context);
  const presence = watchPresence(context, book, () => features);
  const status = keepOwnStatus(context, () => features);
  const profiles = openProfiles(context);
  const roomProfiles = keepRoomProfiles(context);
  const profile = profileOperations(context, profiles, roomProfiles, trust, () => features);
  const members = keepMembers(context, book, trust);
  const unfollowJoins = keepSpaceProfiles(context, book, profiles, roomProfiles);

  // The catch stands before the last step on purpose: when reading fails, the status is still told
  // that the features came and goes on with those known before. A session that is closing skips
  // that step.
  void synced
    .then(() => readFeatures(context, status.status.value?.effective !== "Invisible"))
    .then((read) => {
      features = read;
    })
    .catch((error: unknown) => log.debug("the homeserver's features could not be read", { error }))
    .then(() => closing.aborted || status.featuresCame());

  const ignored = told<readonly string[]>([...ignoredPeople(rooms)]);
  const unfollow = changes.follow(({ accountData }) => {
    if (accountData.includes(IGNORED)) ignored.tell([...ignoredPeople(rooms)]);
  });
  // Builds the change as a function of the content before, so it can be applied to whatever the
  // account data holds at that moment. Other people and other keys stay as they were. With Ada and
  // Ben on the list, unignoring Ada leaves Ben; ignoring Ben a second time leaves the same two.
  const withIgnored =
    ({ userId, isIgnored }: Ignoring) =>
    (before: Content): Content => {
      const { [userId]: _, ...others } = record(before.ignored_users) ?? {};
      return { ...before, ignored_users: isIgnored ? { ...others, [userId]: {} } : others };
    };
  const ignoring = openErrands<Ignoring>(context, "ignored-people", {
    about: ({ userId }) => userId,
    // A person's entry is an empty object, so the key alone says that they are ignored.
    // Object.hasOwn keeps names inherited from the object prototype from counting.
    stands: ({ userId }) => Object.hasOwn(record(rooms.toldAccountData(0, IGNORED)?.ignored_users) ?? {}, userId),
    partOf: (wish) => ({ type: IGNORED, change: withIgnored(wish) }),
    // What somebody wrote while they were ignored can be had only once the homeserver knows that they no longer are.
    show: (wish) => (wish.isIgnored ? showAccountData(context, IGNORED, withIgnored(wish)) : () => undefined),
    work: (wish, errand) => changeAccountData(errand.context, IGNORED, withIgnored(wish)),
  });

  const isOfTwo = (entry: RoomEntry | undefined): boolean => entry?.summary.partnerId !== undefined;
  /** Everybody whom the reader has a conversation of two with, each with the latest one. */
  const friends = (): readonly Friend[] => {
    const latest = new Map<string, { readonly friend: Friend; readonly at: number }>();
    for (const { membership, summary, lastActivity, isReplaced } of book.entries.values()) {
      const { roomId, partnerId, displayName, avatarUrl } = summary;
      if (membership !== "join" || partnerId === undefined || isReplaced) continue;
      // The default of -1 lets a first conversation through even when its last activity is 0. With
      // two rooms shared with Ada, at 50 and at 70, the one at 70 stays whichever comes first; on
      // a tie the one met first stays.
      if ((latest.get(partnerId)?.at ?? -1) >= lastActivity) continue;
      latest.set(partnerId, {
        friend: { person: personFace(partnerId, displayName, avatarUrl), roomId },
        at: lastActivity,
      });
    }
    // The room id decides between equal names, so the order does not hang on the order of the
    // book.
    return [...latest.values()]
      .map(({ friend }) => friend)
      .sort((a, b) => compareNames(a.person.displayName, b.person.displayName) || compareTexts(a.roomId, b.roomId));
  };

  const operations = {
    ...profile.operations,
    ...spaceProfileOperations(context, book, roomProfiles, profile.own),
    followOwnStatus: status.status.follow,
    followStatusRefusals: status.followRefusals,
    setStatus: status.setStatus,
    setIdle: status.setIdle,
    setCustomStatus: status.setCustomStatus,
    customStatusLimits: async (): Promise<CustomStatusLimits> => STATUS_LIMITS,
    followPresence: presence.followPresence,
    watchPresence: presence.watchPresence,
    setPresencePaused: presence.setPresencePaused,
    followMembers: members.follow,
    // Both sides of a change count: a conversation that ends or loses its partner shows that
    // partner only in the entry before, and looking at the new entry alone would leave a former
    // friend on the list.
    followFriends: (onFriends: (friends: readonly Friend[]) => void): Follower =>
      followValue(book, friends, onFriends, ({ before, after }) => isOfTwo(before) || isOfTwo(after)),
    followIgnored: ignored.follow,
    ignore: (userId: string): Promise<void> => ignoring.run({ userId, isIgnored: true }),
    unignore: (userId: string): Promise<void> => ignoring.run({ userId, isIgnored: false }),
  };
  return {
    operations,
    isIgnored: (userId: string): boolean => ignored.value?.includes(userId) ?? false,
    /** The reader asked not to be disturbed. */
    isQuiet: status.isQuiet,
    statusSettled: status.settled,
    close() {
      unfollow();
      unfollowJoins();
      members.close();
      presence.close();
      status.close();
      profile.close();
      profiles.close();
      roomProfiles.close();
    },
  };
}
