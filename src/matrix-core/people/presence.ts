import { setTimeout as sleep } from "node:timers/promises";
import type { PersonPresence, PresenceScope, PresenceState } from "../../shared/core-port/people.ts";
import { present } from "../../shared/core-port/present.ts";
import { Listeners } from "../../shared/listeners.ts";
import type { Follower } from "../interface.ts";
import type { Content } from "../matrix-event.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { STATUS_FIELD, statusOfField, statusOfLine } from "./custom-status.ts";
import type { ServerFeatures } from "./server-features.ts";

/** People of conversations who are asked about at most; the latest conversations come first. */
const MOST_PARTNERS = 100;
const ASKED_AT_ONCE = 3;
/** How long an answer stands where the homeserver tells no changes. */
const STANDS_MS = 10 * 60_000;
const ROUND_MS = 60_000;
/** After so long somebody is asked about again whose presence the homeserver could not tell. */
const AGAIN_MS = 30_000;

const STATES: ReadonlyMap<unknown, PresenceState> = new Map([
  ["online", "Online"],
  ["busy", "Online"],
  ["unavailable", "Idle"],
  ["offline", "Offline"],
]);

interface Known {
  readonly presence: PersonPresence;
  /** When it was asked for; none for what the homeserver told by itself. */
  readonly askedAt?: number;
  /** There was no answer, but there may be one later. */
  readonly hasFailed?: boolean;
}

/**
 * Follows the presence of the people whom the reader sees: partners in conversations, and those whom a view names. The
 * sync tells changes; who was not heard of since the start is asked about. Where the homeserver keeps no presence, custom
 * statuses are read from people's profiles now and then.
 */
export function watchPresence(context: SessionContext, book: RoomBook, features: () => ServerFeatures) {
  const { changes, userId: ownId, closing } = context;
  const { background } = context.homeserver;
  const known = new Map<string, Known>();
  const scopes = new Map<PresenceScope, readonly string[]>();
  const listeners = new Listeners<[PersonPresence]>();
  /** Of whom listeners have heard. They go on showing that, also where a view no longer names the person. */
  const heardOf = new Set<string>();
  let partners = new Set<string>();
  let isPaused = false;
  let isAsking = false;

  const readPartners = (): void => {
    const conversations = [...book.entries.values()].filter(
      (entry) => entry.membership === "join" && entry.summary.isDm,
    );
    conversations.sort((a, b) => b.lastActivity - a.lastActivity);
    partners = new Set();
    for (const { summary } of conversations) {
      if (partners.size >= MOST_PARTNERS) break;
      for (const person of summary.partnerId === undefined ? summary.groupMemberIds : [summary.partnerId])
        partners.add(person);
    }
    partners.delete(ownId);
  };
  const isSeen = (person: string): boolean =>
    partners.has(person) || [...scopes.values()].some((people) => people.includes(person));

  const tell = (presence: PersonPresence): void => {
    heardOf.add(presence.userId);
    listeners.tell(presence);
  };
  const take = (presence: PersonPresence, askedAt?: number): void => {
    const { userId } = presence;
    const before = known.get(userId)?.presence;
    known.set(userId, askedAt === undefined ? { presence } : { presence, askedAt });
    const isNews = !heardOf.has(userId) || JSON.stringify(before) !== JSON.stringify(presence);
    if (isNews && (isSeen(userId) || heardOf.has(userId))) tell(presence);
  };

  /** Gives nothing where there is no answer now. */
  const ask = async (person: string): Promise<PersonPresence | undefined> => {
    try {
      const { presence, profileFields } = features();
      if (presence) return presenceOf(person, await background.presence(person));
      const customStatus = profileFields ? statusOfField((await background.profile(person))[STATUS_FIELD]) : undefined;
      return present({ userId: person, state: "Unknown" as const, customStatus });
    } catch (error) {
      if (!(error instanceof HomeserverError) || error.mayPass) return undefined;
      // People who share no room with the reader keep their presence to themselves.
      return { userId: person, state: "Unknown" };
    }
  };
  const isOutdated = (person: string): boolean => {
    const { askedAt, hasFailed } = known.get(person) ?? {};
    if (!known.has(person)) return true;
    const standsMs = hasFailed ? AGAIN_MS : features().presence ? Number.POSITIVE_INFINITY : STANDS_MS;
    return askedAt !== undefined && Date.now() - askedAt > standsMs;
  };
  const askAboutOthers = async (): Promise<void> => {
    if (isAsking) return;
    isAsking = true;
    await context.synced;
    const next = (): string | undefined =>
      isPaused || closing.aborted || listeners.isEmpty
        ? undefined
        : [...new Set([...scopes.values()].flat()), ...partners].find(
            (person) => person !== ownId && isOutdated(person),
          );
    const worker = async (): Promise<void> => {
      for (let person = next(); person !== undefined; person = next()) {
        // Whoever is being asked about is not asked about twice.
        const before = {
          presence: known.get(person)?.presence ?? { userId: person, state: "Unknown" as const },
          askedAt: Date.now(),
        };
        known.set(person, before);
        const answer = await ask(person);
        // What the homeserver told by itself meanwhile is newer.
        if (known.get(person) !== before) continue;
        if (answer) take(answer, Date.now());
        else known.set(person, { ...before, askedAt: Date.now(), hasFailed: true });
        await sleep(20);
      }
    };
    await Promise.all(Array.from({ length: ASKED_AT_ONCE }, worker));
    isAsking = false;
  };

  readPartners();
  const unfollow = changes.follow((step) => {
    for (const { type, sender, content } of step.presence) {
      if (type === "m.presence" && sender !== undefined && sender !== ownId) take(presenceOf(sender, content));
    }
  });
  const unfollowRooms = book.follow((entries) => {
    if (!entries.some(({ before, after }) => before?.summary.isDm || after?.summary.isDm)) return;
    const earlier = partners;
    readPartners();
    const news = [...partners].filter((person) => !earlier.has(person));
    for (const person of news) {
      const heard = known.get(person)?.presence;
      if (heard) tell(heard);
    }
    if (news.length > 0) void askAboutOthers();
  });
  const round = setInterval(() => void askAboutOthers(), ROUND_MS);
  round.unref();

  return {
    followPresence(onPresence: (presence: PersonPresence) => void): Follower {
      const close = listeners.add(onPresence);
      for (const { presence } of known.values()) {
        if (!isSeen(presence.userId)) continue;
        heardOf.add(presence.userId);
        onPresence(presence);
      }
      void askAboutOthers();
      return { close };
    },
    watchPresence(scope: PresenceScope, userIds: readonly string[]): void {
      const before = new Set([...known.keys()].filter(isSeen));
      scopes.set(scope, userIds);
      for (const person of userIds) {
        const heard = known.get(person)?.presence;
        if (heard && !before.has(person)) tell(heard);
      }
      void askAboutOthers();
    },
    /** While nobody looks, nobody is asked about. */
    setPresencePaused(paused: boolean): void {
      isPaused = paused;
      if (!paused) void askAboutOthers();
    },
    close(): void {
      unfollow();
      unfollowRooms();
      clearInterval(round);
    },
  };
}

function presenceOf(userId: string, content: Content): PersonPresence {
  return present({
    userId,
    state: STATES.get(content.presence) ?? "Unknown",
    customStatus: statusOfLine(content.status_msg),
  });
}
