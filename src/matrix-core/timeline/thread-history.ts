import { CoreError } from "../../shared/core-error.ts";
import { within } from "../../shared/within.ts";
import type { RoomView } from "../events/room-view.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventSource } from "./event-source.ts";
import { FIRST_EVENTS, type History, SMALL_GAP_PAGES } from "./history.ts";

/** How long a thread that is partly known waits for the rest of its newest replies before it opens. */
const PATIENCE_MS = 500;

/** Which of a thread's replies are known without a gap. */
interface KnownReplies {
  readonly isWhole: boolean;
  /** Known replies from before this time may have unknown ones between them. */
  readonly since: number;
  /** Where the homeserver goes on with those before. */
  readonly next: string | undefined;
}

/** A thread: its root, and the replies from the newest back. */
export async function threadHistory(
  { events }: SessionContext,
  source: EventSource,
  { room, roomId }: RoomView,
  rootId: string,
): Promise<History> {
  if (!(await source.single(roomId, rootId)) || events.placeOf(rootId)?.room !== room) {
    throw new CoreError({ kind: "NotFound", message: "the thread's first message could not be loaded" });
  }
  // The sync has told all that came after a message which no gap follows.
  const live = events.live(room);
  const isWhole = source.isThreadWhole(rootId) || (live !== undefined && events.runOf(room, rootId) === live.segment);
  let known: KnownReplies = { isWhole, since: Number.POSITIVE_INFINITY, next: undefined };
  let loading: Promise<void> | undefined;
  let arrives: Promise<void> | undefined;
  /** The ends of what is shown. None stands for the end of what is known. */
  let oldest: string | undefined;
  let newest: string | undefined;

  /** The replies that can be shown, and the stretch of them that is. */
  const shown = () => {
    const replies = events.threadIds(rootId, known.isWhole ? 0 : known.since);
    const start = oldest === undefined ? 0 : Math.max(0, replies.indexOf(oldest));
    const end = newest === undefined ? replies.length : replies.indexOf(newest) + 1;
    return { replies, start, end };
  };
  const count = (): number => events.threadIds(rootId, 0).length;
  const beginAtNewest = (): void => {
    newest = undefined;
    oldest = shown().replies.at(-FIRST_EVENTS);
  };
  const loadPage = async (limit: number): Promise<void> => {
    const page = await source.thread(roomId, rootId, known.next, limit);
    known = { isWhole: page.next === undefined, since: Math.min(known.since, page.since), next: page.next };
  };
  const load = (limit: number): Promise<void> => {
    loading ??= loadPage(limit).finally(() => {
      loading = undefined;
    });
    return loading;
  };

  if (!isWhole) {
    const first = load(FIRST_EVENTS).catch((error: unknown) => {
      if (!(error instanceof HomeserverError && error.mayPass)) throw error;
    });
    if (!(await within(PATIENCE_MS, first))) arrives = first;
    // Until more is there, and without a network, the thread shows what is known of it.
    if (known.since === Number.POSITIVE_INFINITY) known = { ...known, since: 0 };
  }
  beginAtNewest();

  const reachBack = (limit: number): boolean => {
    const { replies, start } = shown();
    oldest = replies[start - limit];
    return start > 0;
  };

  return {
    arrives,
    get isLive() {
      return newest === undefined;
    },
    get isBehind() {
      return newest !== undefined;
    },
    get isComplete() {
      return known.isWhole && shown().start === 0;
    },
    ids() {
      const { replies, start, end } = shown();
      // Without any reply the first message is all that there is to show so far.
      const hasRoot = (known.isWhole && start === 0) || replies.length === 0;
      return [...(hasRoot ? [rootId] : []), ...replies.slice(start, end)];
    },
    reachBack,
    async older(limit) {
      if (reachBack(limit) || known.isWhole) return;
      await load(limit);
      reachBack(limit);
    },
    async newer(limit) {
      const { replies, end } = shown();
      newest = replies[end + limit - 1];
    },
    async closeGap() {
      let next: string | undefined;
      for (let page = 1; ; page += 1) {
        const before = count();
        const loaded = await source.thread(roomId, rootId, next, FIRST_EVENTS);
        next = loaded.next;
        // The first page may hold just what the sync told after the gap.
        const meetsKnown = page > 1 && count() === before;
        if (next === undefined || meetsKnown) return;
        if (page < SMALL_GAP_PAGES) continue;
        known = { isWhole: false, since: loaded.since, next };
        return;
      }
    },
    toPresent() {
      if (newest !== undefined) beginAtNewest();
    },
    beginWith(eventId) {
      oldest = eventId;
    },
    endWith(eventId) {
      newest = eventId;
    },
  };
}
