import { Logger } from "../../shared/log.ts";
import { backgroundWork, forEachOf } from "../background-work.ts";
import { IGNORED, ignoredPeople } from "../events/ignored.ts";
import { fetchInvitationsOf } from "../rooms/late-invitations.ts";
import { sharedRoomIds } from "../rooms/shared-rooms.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import { whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { placeByTime } from "../storage/late-events.ts";
import { takeOwnStep } from "../sync/own-step.ts";
import type { EventSource } from "./event-source.ts";

const log = new Logger("matrix-core/timeline/held-back");

const KEPT = "timeline/held-back";

/** People by their ids, each with the time since which the homeserver keeps their messages from the reader. */
type Silenced = Readonly<Record<string, number>>;

interface HeldBack {
  readonly ignored: Silenced;
  /** Those who are ignored no more, but whose messages have not all been fetched. */
  readonly due: Silenced;
}

/**
 * Brings back what people wrote while the reader ignored them, and their invitations. The homeserver kept it out of the
 * sync and out of every page, so it is missing between the messages that this device has.
 */
export function bringBackUnignored(context: SessionContext, source: EventSource): () => void {
  const { rooms, events, database, changes, synced, closing } = context;
  let heldBack: HeldBack = rooms.kept(KEPT) ?? { ignored: {}, due: {} };
  const keep = (next: HeldBack): void => {
    heldBack = next;
    rooms.keep(KEPT, next);
  };

  /** `since` is the time for those who were not ignored at the last look. */
  const look = (since: number): void => {
    const { ignored, due } = heldBack;
    const now = ignoredPeople(rooms);
    const heard = Object.entries(ignored).filter(([person]) => !now.has(person));
    const next = [...now].map((person) => [person, ignored[person] ?? due[person] ?? since] as const);
    keep({
      ignored: Object.fromEntries(next),
      due: Object.fromEntries([...Object.entries(due).filter(([person]) => !now.has(person)), ...heard]),
    });
  };

  const fetchFrom = async (roomId: string, person: string, since: number): Promise<void> => {
    const room = rooms.room(roomId);
    if (room?.membership !== "join") return;
    const { eventIds: found } = await source.matchingSince(roomId, { senders: [person] }, since);
    takeOwnStep(context, () => {
      const placed = placeByTime(database, room.number, found).flatMap((id) => events.byId(id) ?? []);
      const news = placed.map(({ event }) => ({ event, live: false }));
      const deletions = found
        .flatMap((id) => events.byId(id)?.event ?? [])
        .filter(({ type }) => type === "m.room.redaction");
      const deleted = deletions.flatMap((event) => events.redact(room.number, event)?.event_id ?? []);
      return changesOf(roomChange({ room: room.number, roomId, events: news, changedEvents: deleted }));
    });
  };

  const fetchDue = backgroundWork("fetching what ignored people wrote", closing, () => {
    const { due } = heldBack;
    /** Those of all of them, asked for once. */
    let invitations: Promise<void> | undefined;
    const fetchInvitations = (): Promise<void> => {
      invitations ??= fetchInvitationsOf(context, new Set(Object.keys(due)));
      return invitations;
    };
    return forEachOf(Object.entries(due), closing, async ([person, since]) => {
      const shared = [...(await sharedRoomIds(context, person))];
      const parts = [fetchInvitations, ...shared.map((roomId) => () => fetchFrom(roomId, person, since))];
      await forEachOf(parts, closing, (fetchPart) => fetchPart().catch(unlessRefused));
      if (closing.aborted) return;
      const { [person]: _, ...others } = heldBack.due;
      keep({ ...heldBack, due: others });
    });
  });

  // Whoever was ignored before this device heard of it is missing from all that it has.
  if (rooms.kept(KEPT) === undefined) look(0);
  const unfollow = changes.follow(({ accountData, initial }) => {
    if (!accountData.includes(IGNORED)) return;
    look(initial ? 0 : Date.now());
    fetchDue();
  });
  void synced.then(fetchDue);
  return unfollow;
}

/** What the homeserver refuses for good must not keep the rest away. */
const unlessRefused = whereRefusedForGood(() =>
  log.debug("the homeserver did not give what somebody sent while they were ignored"),
);
