import { CoreError } from "../../shared/core-error.ts";
import { within } from "../../shared/within.ts";
import type { RoomView } from "../events/room-view.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventStore } from "../storage/event-store.ts";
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
  // The sync has told all that came after a message which no gap follows.
  const live = events.live(room);
  const isWhole = source.isThreadWhole(rootId) || (live !== undefined && events.runOf(room, rootId) === live.segment);
  const history = new ThreadHistory(events, source, roomId, rootId, isWhole);
  await history.open();
  return history;
}

class ThreadHistory implements History {
  readonly #events: EventStore;
  readonly #source: EventSource;
  readonly #roomId: string;
  readonly #rootId: string;
  #known: KnownReplies;
  #loading: Promise<void> | undefined;
  /** The ends of what is shown. None stands for the end of what is known. */
  #oldest: string | undefined;
  #newest: string | undefined;
  arrives: Promise<void> | undefined;

  constructor(events: EventStore, source: EventSource, roomId: string, rootId: string, isWhole: boolean) {
    this.#events = events;
    this.#source = source;
    this.#roomId = roomId;
    this.#rootId = rootId;
    this.#known = { isWhole, since: Number.POSITIVE_INFINITY, next: undefined };
  }

  async open(): Promise<void> {
    if (!this.#known.isWhole) {
      const first = this.#load(FIRST_EVENTS).catch((error: unknown) => {
        if (!(error instanceof HomeserverError && error.mayPass)) throw error;
      });
      if (!(await within(PATIENCE_MS, first))) this.arrives = first;
      // Until more is there, and without a network, the thread shows what is known of it.
      if (this.#known.since === Number.POSITIVE_INFINITY) this.#known = { ...this.#known, since: 0 };
    }
    this.#beginAtNewest();
  }

  get isLive(): boolean {
    return this.#newest === undefined;
  }

  get isBehind(): boolean {
    return this.#newest !== undefined;
  }

  get isComplete(): boolean {
    return this.#known.isWhole && this.#shown().start === 0;
  }

  ids(): readonly string[] {
    const { replies, start, end } = this.#shown();
    // Without any reply the first message is all that there is to show so far.
    const hasRoot = (this.#known.isWhole && start === 0) || replies.length === 0;
    return [...(hasRoot ? [this.#rootId] : []), ...replies.slice(start, end)];
  }

  reachBack(count: number): boolean {
    const { replies, start } = this.#shown();
    this.#oldest = replies[start - count];
    return start > 0;
  }

  async older(count: number): Promise<void> {
    if (this.reachBack(count) || this.#known.isWhole) return;
    await this.#load(count);
    this.reachBack(count);
  }

  async newer(count: number): Promise<void> {
    const { replies, end } = this.#shown();
    this.#newest = replies[end + count - 1];
  }

  async closeGap(): Promise<void> {
    let next: string | undefined;
    for (let page = 1; ; page += 1) {
      const before = this.#count();
      const loaded = await this.#source.thread(this.#roomId, this.#rootId, next, FIRST_EVENTS);
      next = loaded.next;
      // The first page may hold just what the sync told after the gap.
      const meetsKnown = page > 1 && this.#count() === before;
      if (next === undefined || meetsKnown) return;
      if (page < SMALL_GAP_PAGES) continue;
      this.#known = { isWhole: false, since: loaded.since, next };
      return;
    }
  }

  toPresent(): void {
    if (this.isBehind) this.#beginAtNewest();
  }

  beginWith(eventId: string): void {
    this.#oldest = eventId;
  }

  endWith(eventId: string): void {
    this.#newest = eventId;
  }

  #beginAtNewest(): void {
    this.#newest = undefined;
    this.#oldest = this.#shown().replies.at(-FIRST_EVENTS);
  }

  /** The replies that can be shown, and the stretch of them that is. */
  #shown(): { readonly replies: readonly string[]; readonly start: number; readonly end: number } {
    const { isWhole, since } = this.#known;
    const replies = this.#events.threadIds(this.#rootId, isWhole ? 0 : since);
    const start = this.#oldest === undefined ? 0 : Math.max(0, replies.indexOf(this.#oldest));
    const end = this.#newest === undefined ? replies.length : replies.indexOf(this.#newest) + 1;
    return { replies, start, end };
  }

  #count(): number {
    return this.#events.threadIds(this.#rootId, 0).length;
  }

  #load(count: number): Promise<void> {
    this.#loading ??= this.#loadPage(count).finally(() => {
      this.#loading = undefined;
    });
    return this.#loading;
  }

  async #loadPage(count: number): Promise<void> {
    const page = await this.#source.thread(this.#roomId, this.#rootId, this.#known.next, count);
    const since = Math.min(this.#known.since, page.since);
    this.#known = { isWhole: page.next === undefined, since, next: page.next };
  }
}
