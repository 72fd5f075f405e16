import { CoreError } from "../../shared/core-error.ts";
import { within } from "../../shared/within.ts";
import type { RoomView } from "../events/room-view.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { Segment } from "../storage/event-store.ts";
import type { EventSource } from "./event-source.ts";
import { threadOf } from "./thread-summary.ts";

/** The part of a history that an open timeline shows. It reads ids only; whoever shows them looks the events up. */
export interface History {
  /** The loaded events, oldest first. */
  ids(): readonly string[];
  /** Nothing older exists. */
  readonly isComplete: boolean;
  /** Whether new events join on at the end. */
  readonly isLive: boolean;
  /** The room goes on beyond events that are not loaded: a gap came between, or they were let go of. */
  readonly isBehind: boolean;
  /** Of a history that opened before its first events had come: completes once they are there. */
  readonly arrives?: Promise<void> | undefined;
  /** Reaches further back, as far as the store goes; tells whether it did. */
  reachBack(count: number): boolean;
  /** Reaches further back. */
  older(count: number): Promise<void>;
  /** Reaches further on; once it meets the newest event, the history is live. */
  newer(count: number): Promise<void>;
  /** Loads what lies in the gap, if that is little; then new events join on again. */
  closeGap(): Promise<void>;
  /** Leaves what lies behind the present and goes on from the newest event. */
  toPresent(): void;
  /** Lets go of the events before one of them. They come back by `older`. */
  beginWith(eventId: string): void;
  /** Lets go of the events after one of them. They come back by `newer`. */
  endWith(eventId: string): void;
}

/** How many events a timeline opens with. */
const FIRST_EVENTS = 50;
const FIRST_AROUND = 25;

/** How many events the homeserver is asked for at once: that takes hardly longer than a few. */
const FETCHED_EVENTS = 100;
/** With fewer events before the loaded ones, the next are fetched ahead of the reader. */
const EVENTS_AHEAD = 50;

/** How long a thread that is partly known waits for the rest of its newest replies before it opens. */
const PATIENCE_MS = 500;

/** A gap of up to this many pages is closed without being asked for. */
const SMALL_GAP_PAGES = 3;

/** A room's history: from its newest event, or around an older one. */
export async function roomHistory(
  context: SessionContext,
  source: EventSource,
  { room, roomId }: RoomView,
  aroundEventId: string | undefined,
): Promise<History> {
  const { events } = context;
  /** The ends by their events: positions move when segments join. None at an end stands for the segment's own. */
  let oldest: string | undefined;
  let newest: string | undefined;
  let liveSegment: number | undefined;
  let isBehind = false;
  let isCut = false;

  const beginLive = (): void => {
    liveSegment = events.live(room)?.segment;
    newest = undefined;
    isBehind = false;
    isCut = false;
    oldest = liveSegment === undefined ? undefined : events.stepFrom(room, liveSegment, FIRST_EVENTS);
  };
  /** Where the loaded events begin. */
  const start = (): { readonly segment: number | undefined; readonly position?: number } =>
    (oldest === undefined ? undefined : events.placeOf(oldest)) ?? { segment: liveSegment };

  /** After a gap the room goes on in a segment of its own, until what lies between is loaded and joins the two. */
  const followLive = (): void => {
    if (isCut) return;
    const live = events.live(room)?.segment;
    const { segment } = start();
    if (isBehind ? segment !== live : newest !== undefined || live === liveSegment) return;
    if (segment === live) {
      liveSegment = live;
      newest = undefined;
      isBehind = false;
      return;
    }
    newest = segment === undefined ? undefined : events.stepFrom(room, segment, 1);
    if (newest === undefined) beginLive();
    else isBehind = true;
  };

  if (aroundEventId === undefined) {
    beginLive();
  } else {
    const { segment, position } = await source.around(roomId, aroundEventId);
    oldest = events.stepFrom(room, segment, FIRST_AROUND, { before: position }) ?? aroundEventId;
    newest = events.stepFrom(room, segment, FIRST_AROUND, { after: position }) ?? aroundEventId;
  }

  let fetching: Promise<void> | undefined;
  const fetchOlder = (run: Segment): Promise<void> => {
    fetching ??= source.page(roomId, run, "backwards", FETCHED_EVENTS).finally(() => {
      fetching = undefined;
    });
    return fetching;
  };
  const fetchAhead = (): void => {
    const { segment, position } = start();
    const run = segment === undefined ? undefined : events.segment(room, segment);
    if (!run?.before || position === undefined) return;
    const ahead = events.stepFrom(room, run.segment, EVENTS_AHEAD, { before: position });
    const before = ahead === undefined ? undefined : events.placeOf(ahead)?.position;
    if (before !== undefined && events.stepFrom(room, run.segment, 1, { before }) !== undefined) return;
    // Whoever needs what could not be fetched asks again, and is told why.
    fetchOlder(run).catch(() => undefined);
  };

  const history = {
    get isLive() {
      return newest === undefined;
    },
    get isBehind() {
      return isBehind || isCut;
    },
    get isComplete() {
      const place = oldest === undefined ? undefined : events.placeOf(oldest);
      if (!place) return liveSegment === undefined || events.segment(room, liveSegment)?.before === undefined;
      return (
        events.segment(room, place.segment)?.before === undefined &&
        events.stepFrom(room, place.segment, 1, { before: place.position }) === undefined
      );
    },
    ids() {
      followLive();
      const { segment, position } = start();
      if (segment === undefined) return [];
      const last = newest === undefined ? undefined : events.placeOf(newest)?.position;
      return events.idsBetween(room, segment, position, last);
    },
    reachBack(count: number) {
      const { segment, position } = start();
      if (segment === undefined) return false;
      const found = events.stepFrom(room, segment, count, position === undefined ? {} : { before: position });
      oldest = found ?? oldest;
      return found !== undefined;
    },
    async older(count: number) {
      // A room of which little is known opens with hardly any: the first page makes up for it.
      const wanted = Math.max(count, FIRST_EVENTS - history.ids().length);
      for (let asked = false; ; asked = true) {
        if (history.reachBack(wanted)) {
          fetchAhead();
          return;
        }
        const { segment } = start();
        const run = segment === undefined ? undefined : events.segment(room, segment);
        if (run?.before === undefined || asked) return;
        await fetchOlder(run);
      }
    },
    async newer(count: number) {
      for (let asked = false; newest !== undefined; asked = true) {
        const last = events.placeOf(newest);
        if (!last) return;
        const found = events.stepFrom(room, last.segment, count, { after: last.position });
        const run = events.segment(room, last.segment);
        if (found !== undefined) newest = found;
        const reached = events.placeOf(newest)?.position ?? last.position;
        const isAtEnd = events.stepFrom(room, last.segment, 1, { after: reached }) === undefined;
        if (isAtEnd && run?.after === undefined) {
          newest = undefined;
          liveSegment = last.segment;
          isBehind = false;
          isCut = false;
          return;
        }
        if (found !== undefined || !run || asked) return;
        await source.page(roomId, run, "forwards", FETCHED_EVENTS);
      }
    },
    async closeGap() {
      for (let page = 0; page < SMALL_GAP_PAGES && isBehind; page += 1) {
        const { segment } = start();
        const run = segment === undefined ? undefined : events.segment(room, segment);
        if (run?.after === undefined) return;
        await source.page(roomId, run, "forwards", FETCHED_EVENTS);
      }
    },
    toPresent() {
      if (history.isBehind) beginLive();
    },
    beginWith(eventId: string) {
      oldest = eventId;
    },
    endWith(eventId: string) {
      newest = eventId;
      isCut = true;
    },
  };
  return history;
}

/** A thread: its root, and the replies from the newest back. */
export async function threadHistory(
  context: SessionContext,
  source: EventSource,
  view: RoomView,
  rootId: string,
): Promise<History> {
  const { events } = context;
  const { room, roomId } = view;
  if (!(await source.single(roomId, rootId)) || events.placeOf(rootId)?.room !== room) {
    throw new CoreError({ kind: "NotFound", message: "the thread's first message could not be loaded" });
  }
  const root = events.byId(rootId);
  const knownCount = events.threadIds(rootId, 0).length;
  const counted = root ? (threadOf(root, context, view, () => false)?.replyCount ?? 0) : 0;
  /** Every reply is known. */
  let isLoaded = knownCount > 0 && knownCount >= counted;
  let from: string | undefined;
  /** Known replies from before this time may have unknown ones between them. */
  let since = Number.POSITIVE_INFINITY;
  /** The ends of what is shown. None stands for the end of what is known. */
  let oldest: string | undefined;
  let newest: string | undefined;

  const shown = () => {
    const replies = events.threadIds(rootId, isLoaded ? 0 : since);
    const start = oldest === undefined ? 0 : Math.max(0, replies.indexOf(oldest));
    const end = newest === undefined ? replies.length : replies.indexOf(newest) + 1;
    return { replies, start, end };
  };
  const beginLive = (): void => {
    newest = undefined;
    oldest = shown().replies.at(-FIRST_EVENTS);
  };
  const reachBack = (count: number): boolean => {
    const { replies, start } = shown();
    oldest = replies[start - count];
    return start > 0;
  };

  const loadPage = async (count: number): Promise<void> => {
    const page = await source.thread(roomId, rootId, from, count);
    from = page.next;
    since = Math.min(since, page.since);
    isLoaded = from === undefined;
  };
  let loading: Promise<void> | undefined;
  const load = (count: number): Promise<void> => {
    loading ??= loadPage(count).finally(() => {
      loading = undefined;
    });
    return loading;
  };
  let arrives: Promise<void> | undefined;
  if (!isLoaded) {
    const first = load(FIRST_EVENTS).catch((error: unknown) => {
      if (!(error instanceof HomeserverError && error.mayPass)) throw error;
    });
    if (!(await within(PATIENCE_MS, first))) arrives = first;
    // Until more is there, and without a network, the thread shows what is known of it.
    if (since === Number.POSITIVE_INFINITY) since = 0;
  }

  beginLive();

  return {
    arrives,
    get isLive() {
      return newest === undefined;
    },
    get isBehind() {
      return newest !== undefined;
    },
    get isComplete() {
      return isLoaded && shown().start === 0;
    },
    ids() {
      const { replies, start, end } = shown();
      // Without any reply the first message is all that there is to show so far.
      const hasRoot = (isLoaded && start === 0) || replies.length === 0;
      return [...(hasRoot ? [rootId] : []), ...replies.slice(start, end)];
    },
    reachBack,
    async older(count) {
      if (reachBack(count) || isLoaded) return;
      await load(count);
      reachBack(count);
    },
    async newer(count) {
      const { replies, end } = shown();
      newest = replies[end + count - 1];
    },
    async closeGap() {
      let next: string | undefined;
      for (let page = 1; ; page += 1) {
        const before = events.threadIds(rootId, 0).length;
        const loaded = await source.thread(roomId, rootId, next, FIRST_EVENTS);
        next = loaded.next;
        // The first page may hold just what the sync told after the gap.
        const meetsKnown = page > 1 && events.threadIds(rootId, 0).length === before;
        if (next === undefined || meetsKnown) return;
        if (page < SMALL_GAP_PAGES) continue;
        from = next;
        since = loaded.since;
        isLoaded = false;
        return;
      }
    },
    toPresent() {
      if (newest !== undefined) beginLive();
    },
    beginWith(eventId) {
      oldest = eventId;
    },
    endWith(eventId) {
      newest = eventId;
    },
  };
}
