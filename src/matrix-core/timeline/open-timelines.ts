import { setTimeout as sleep } from "node:timers/promises";
import type { RecoveryStatus } from "../../shared/core-port/encryption.ts";
import type { MessageItem } from "../../shared/core-port/messages.ts";
import { Logger } from "../../shared/log.ts";
import { followTimeZone } from "../../shared/node/time-zone.ts";
import { isReplyUnread } from "../attention/unread.ts";
import { threadRootOf } from "../events/event-kinds.ts";
import { IGNORED, ignoredPeople } from "../events/ignored.ts";
import type { RoomView } from "../events/room-view.ts";
import type { GifService } from "../gifs/gif-service.ts";
import type { CoreComposer, CoreTimeline, Follower } from "../interface.ts";
import type { MediaLibrary } from "../media/media-library.ts";
import type { ItemIds } from "../sending/item-ids.ts";
import type { Outbox } from "../sending/outbox.ts";
import { roomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import { signedInAt } from "../session/signed-in-at.ts";
import type { Acting } from "./acting.ts";
import type { EventSource } from "./event-source.ts";
import type { History } from "./history.ts";
import { itemOf } from "./item-builder.ts";
import type { ItemSources } from "./item-sources.ts";
import { rowsOf } from "./layout.ts";
import { linkedPages } from "./linked-pages.ts";
import { OpenTimeline } from "./open-timeline.ts";
import type { OwnPolls } from "./own-polls.ts";
import { type Reading, readUpTo } from "./reading.ts";
import { type RelationLookup, relationLookup } from "./relation-lookup.ts";
import { roomHistory } from "./room-history.ts";
import { threadHistory } from "./thread-history.ts";
import { FIRST_ROWS, PAGE_EVENTS, TimelineRows } from "./timeline-rows.ts";
import type { UnderWay } from "./under-way.ts";

const log = new Logger("matrix-core/timeline/open-timelines");

/** Up to this many members a room's whole list is loaded with its timeline. */
const SMALL_ROOM = 500;
/** In this time the page tells whether its reader stands at the end. They go on there, and need nothing of the gap. */
const GAP_PAUSE_MS = 500;
/** What the homeserver could not be asked for is asked for again after this, or once the network is back. */
const RETRY_MS = 60_000;

interface OpenEntry {
  readonly roomId: string;
  readonly history: History;
  readonly rows: TimelineRows;
  readonly timeline: OpenTimeline;
}

/** What a message box is made from, beside what all boxes share. */
interface BoxOf {
  readonly view: RoomView;
  readonly threadRootId: string | undefined;
  readonly timeline: OpenTimeline;
  readonly acting: Acting;
}

interface OpenTimelinesOptions {
  readonly context: SessionContext;
  readonly ids: ItemIds;
  readonly source: EventSource;
  readonly reading: Reading;
  readonly outbox: Outbox;
  readonly library: MediaLibrary;
  readonly gifs: Pick<GifService, "bytes">;
  readonly ownPolls: OwnPolls;
  readonly underWay: UnderWay;
  readonly actingIn: (room: RoomView) => Acting;
  readonly composerOf: (box: BoxOf) => CoreComposer;
  /** How the key backup stands for this device. */
  readonly followRecovery: (onStatus: (status: RecoveryStatus) => void) => Follower;
}

/** Opens timelines and keeps the open ones up to date with everything that happens. */
export function openTimelines(options: OpenTimelinesOptions) {
  const { context, ids, source, reading, outbox, library, gifs, ownPolls, underWay, actingIn, composerOf } = options;
  const { own, rooms, events, changes, encryption, network, closing } = context;
  const open = new Set<OpenEntry>();
  const pageAbout = linkedPages(context.homeserver);
  /** Rooms whose locked messages were tried again. Once is enough: keys that come later open theirs by themselves. */
  const retried = new Set<string>();

  let ignored = ignoredPeople(rooms);
  let hasBackup = false;
  const device = { signedInAt: signedInAt(own), hasBackup: () => hasBackup };
  const recovery = options.followRecovery((status) => {
    if (hasBackup === (status === "Enabled")) return;
    hasBackup = !hasBackup;
    retried.clear();
    for (const { rows } of [...open]) rows.touchAll((item) => item.kind === "UnableToDecrypt");
  });

  const sourcesOf = (room: RoomView, lookup: RelationLookup, onLoaded: (eventId: string) => void): ItemSources => {
    const unavailable = new Set<string>();
    const created = rooms.state(room.room, "m.room.create");
    const load = async (eventId: string): Promise<void> => {
      await source.single(room.roomId, eventId);
      // Somebody may answer here what was said in another room.
      const isHere = events.placeOf(eventId)?.room === room.room;
      // Several rows may have asked for it.
      if (!isHere && unavailable.has(eventId)) return;
      if (!isHere) unavailable.add(eventId);
      onLoaded(eventId);
      if (isHere || source.isSettled(eventId)) return;
      await network.wait(RETRY_MS, closing);
      if (closing.aborted) return;
      unavailable.delete(eventId);
      onLoaded(eventId);
    };
    return {
      context: lookup,
      isMention: lookup.isMention,
      view: room,
      ids,
      underWay,
      isIgnored: (person) => ignored.has(person),
      device,
      making: created && { maker: created.sender, at: created.origin_server_ts },
      missing(eventId) {
        if (unavailable.has(eventId)) return "Unavailable";
        void load(eventId);
        return "Loading";
      },
    };
  };

  /** What was loaded around a message, for the timeline that is about to open there. */
  let loaded: { readonly eventId: string; readonly history: History } | undefined;

  const loadAround = async (room: RoomView, eventId: string): Promise<void> => {
    loaded = { eventId, history: await roomHistory(context, source, room, eventId) };
  };

  const historyOf = async (room: RoomView, aroundEventId: string | undefined): Promise<History> => {
    const known = loaded?.eventId === aroundEventId ? loaded?.history : undefined;
    loaded = undefined;
    return known ?? roomHistory(context, source, room, aroundEventId);
  };

  const openTimeline = async (room: RoomView, threadRootId?: string, aroundEventId?: string): Promise<CoreTimeline> => {
    const { roomId } = room;
    const history =
      threadRootId === undefined
        ? await historyOf(room, aroundEventId)
        : await threadHistory(context, source, room, threadRootId);
    const touch = (eventId: string): void => {
      rows.touch(eventId);
      if (open.has(entry)) rows.refresh();
    };
    const loadRelated = (eventId: string, relationType: string): void => {
      source.related(roomId, eventId, relationType).then(
        (isNew) => isNew && touch(eventId),
        (error: unknown) => log.debug("what belongs to a message could not be loaded", { roomId, eventId, error }),
      );
    };
    const learnName = async (userId: string): Promise<void> => {
      await source.learnName(roomId, userId);
      const state = [{ type: "m.room.member", state_key: userId }];
      if (open.has(entry) && !closing.aborted) rows.take(roomChange({ room: room.room, roomId, state }));
    };
    const around = aroundEventId === undefined ? undefined : events.byId(aroundEventId);
    const aroundThread = around && threadRootOf(around);
    // Whoever is led to a reply reads it there, without opening its thread.
    if (around && aroundThread !== undefined && isReplyUnread(context, room.room, around.event.event_id)) {
      reading.trackerOf(roomId, aroundThread).seen(around.event.event_id);
    }
    const acting = actingIn(room);
    const lookup = relationLookup(context);
    const tracker = reading.trackerOf(roomId, threadRootId);
    const rows: TimelineRows = new TimelineRows({
      context,
      lookup,
      sources: sourcesOf(room, lookup, touch),
      history,
      outbox,
      threadRootId,
      aroundEventId,
      onPoll: (eventId) => loadRelated(eventId, "m.reference"),
      onStranger: (userId) => void learnName(userId),
      readUpTo: () => (threadRootId === undefined ? readUpTo(context, room.room) : undefined),
      seenUpTo: () => tracker.seenUpTo,
    });
    const timeline = new OpenTimeline({
      context,
      view: room,
      threadRootId,
      ids,
      source,
      history,
      rows,
      acting,
      tracker,
      library,
      pageAbout,
      gifs,
      outbox,
      ownPolls,
      onClose: () => {
        open.delete(entry);
        rows.close();
      },
      composer: (timeline) => composerOf({ view: room, threadRootId, timeline, acting }),
    });
    const entry = { roomId, history, rows, timeline };
    open.add(entry);
    history.arrives?.then(
      () => open.has(entry) && rows.refresh(),
      (error: unknown) => log.warn("a thread's replies could not be loaded", { roomId, error }),
    );
    void loadBelongings(roomId, history.ids(), touch);
    // What people said of an old message may lie far behind it.
    if (aroundEventId !== undefined) loadRelated(aroundEventId, "m.annotation");
    if (rows.rows.length < FIRST_ROWS && !history.isComplete && aroundEventId === undefined) {
      const filled = timeline.paginateBackwards(PAGE_EVENTS).catch(() => void fillLate(entry));
      if (rows.rows.length === 0) await filled;
    }
    return timeline;
  };

  /** A room that opened without a network has its first rows as soon as there is one. */
  const fillLate = async (entry: OpenEntry): Promise<void> => {
    await network.wait(RETRY_MS, closing);
    if (!open.has(entry) || closing.aborted || entry.rows.rows.length >= FIRST_ROWS) return;
    await entry.timeline.paginateBackwards(PAGE_EVENTS).catch(() => void fillLate(entry));
  };

  /** What makes the rows whole but is not waited for: late keys, and edits that came along with their messages. */
  const loadBelongings = async (
    roomId: string,
    eventIds: readonly string[],
    touch: (eventId: string) => void,
  ): Promise<void> => {
    try {
      // The rows that are there come first.
      await new Promise(setImmediate);
      const holders = eventIds.flatMap((id) => events.byId(id)?.event ?? []);
      for (const eventId of await source.sentAlong(roomId, holders)) touch(eventId);
      if (!retried.has(roomId)) {
        retried.add(roomId);
        await encryption.retryLocked(roomId);
      }
      // The sync tells only of people who write. Those who read and react have names too.
      if ((rooms.room(roomId)?.joinedCount ?? 0) <= SMALL_ROOM) await context.loadMembers(roomId);
    } catch (error) {
      log.warn("a timeline's missing parts could not be loaded", { roomId, error });
    }
  };

  const closeGap = async (entry: OpenEntry): Promise<void> => {
    const { roomId, history, rows } = entry;
    await sleep(GAP_PAUSE_MS, undefined, { ref: false });
    if (!open.has(entry) || closing.aborted) return;
    try {
      await history.closeGap();
      if (open.has(entry)) rows.refresh();
    } catch (error) {
      log.debug("what lies in a gap could not be loaded", { roomId, error });
    }
  };

  const unfollowChanges = changes.follow((step) => {
    if (step.accountData.includes(IGNORED)) {
      ignored = ignoredPeople(rooms);
      // Others quote them, and have them in their threads.
      for (const { rows } of [...open]) rows.touchAll(() => true);
    }
    if ([...step.rooms.values()].some(({ gap }) => gap)) source.gapCame();
    for (const entry of [...open]) {
      const change = step.rooms.get(entry.roomId);
      if (!change) continue;
      entry.timeline.take(change, step.missed || change.gap);
      if (!change.gap) continue;
      entry.rows.touchAll(({ poll }) => poll !== undefined);
      void closeGap(entry);
    }
  });
  const unfollowOutbox = outbox.follow((roomId) => {
    for (const entry of [...open]) if (entry.roomId === roomId) entry.rows.refresh();
  });

  // The lines between days stand elsewhere then.
  const unfollowZone = followTimeZone(() => {
    for (const { rows } of [...open]) rows.refresh();
  });

  const unfollowUnderWay = underWay.follow((id) => {
    for (const { rows } of [...open]) {
      rows.touch(ids.eventOf(id) ?? id);
      rows.refresh();
    }
  });

  return {
    open: openTimeline,
    loadAround,
    isOpen: (roomId: string): boolean => [...open].some((entry) => entry.roomId === roomId),

    /** A message's row as it stands by itself, outside of a timeline. */
    itemOf(room: RoomView, eventId: string): MessageItem | undefined {
      const stored = events.byId(eventId);
      if (stored?.room !== room.room) return undefined;
      const item = itemOf(
        stored,
        sourcesOf(room, relationLookup(context), () => undefined),
      );
      const entries = [{ eventId, time: stored.event.origin_server_ts, item }];
      return rowsOf({ entries, startId: undefined, marker: undefined, readers: new Map() }, new Map()).at(-1);
    },

    close(): void {
      for (const { rows } of open) rows.close();
      recovery.close();
      unfollowChanges();
      unfollowOutbox();
      unfollowUnderWay();
      unfollowZone();
    },
  };
}
