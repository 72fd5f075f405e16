import type { MatrixEvent } from "../matrix-core/matrix-event.ts";
import type { HistoryPage, JoinedRoomSync } from "../matrix-core/session/answers.ts";
import { HomeserverError } from "../matrix-core/session/homeserver-error.ts";

interface Told {
  readonly event: MatrixEvent;
  /** When it came to the homeserver; below 0 where that fetched it itself, of which no sync tells. */
  readonly stream: number;
  /** Its place in the history, which is another one for what came late. */
  readonly depth: number;
  /** Whether the reader may see it. A page is counted with it and comes without it. */
  readonly isHidden: boolean;
}

interface Query {
  readonly dir: string;
  readonly from?: string;
  readonly limit: number;
}

interface Growth {
  readonly late?: number;
  readonly isHidden?: boolean;
  readonly more?: Partial<MatrixEvent>;
}

/**
 * One room of a homeserver as Synapse keeps it. Its sync tells events as they come, and its history has them by their depth.
 * Positions are of the one ("s5") or of the other ("t7_5").
 */
export class LateServer {
  readonly #told: Told[] = [];
  /** What other servers have, and this one has yet to fetch. */
  #missing: Told[] = [];
  /** Where the sync has a gap, as what lies before was not there. */
  readonly #gaps: number[] = [];
  #stream = 0;
  #depth = 0;
  #fetched = 0;

  get now(): string {
    return `s${this.#stream}`;
  }

  /** What the reader can have of the room, by its depth. */
  get eventIds(): readonly string[] {
    return [...this.#told, ...this.#missing]
      .filter(({ isHidden }) => !isHidden)
      .toSorted(byDepth)
      .map(({ event }) => event.event_id);
  }

  /** Something is said; what is late by many has its place before so many others. */
  say({ late = 0, isHidden = false, more = {} }: Growth = {}): void {
    this.#stream += 1;
    this.#depth += late > 0 ? 0 : 1;
    const depth = late > 0 ? Math.max(1, this.#depth - late) : this.#depth;
    const event = eventOf(`$${this.#stream}${late > 0 ? `late${late}` : ""}`, this.#stream, more);
    this.#told.push({ event, stream: this.#stream, depth, isHidden });
  }

  /** Others talk while the homeserver is down. It hears of the last one only, and fetches the others when it is asked. */
  miss(count: number): void {
    for (let missed = 0; missed < count; missed += 1) {
      this.#depth += 1;
      this.#fetched -= 1;
      const event = eventOf(`$missed${-this.#fetched}`, this.#stream, {});
      this.#missing.push({ event, stream: this.#fetched, depth: this.#depth, isHidden: false });
    }
    this.#gaps.push(this.#stream);
    this.say();
  }

  /** What the sync tells of the room; none where nothing came. */
  sync(since: string | undefined, limit: number): JoinedRoomSync | undefined {
    const from = since === undefined ? undefined : Number(since.slice(1));
    if (from === undefined) {
      this.#fetchMissing(this.now, Number.MAX_SAFE_INTEGER);
      const newest = this.#told.toSorted(byDepth).slice(-limit);
      const [first] = newest;
      return timelineOf(newest, true, first ? `t${first.depth}_${first.stream - 1}` : "s0");
    }
    const gap = this.#gaps.findLast((position) => position >= from);
    const all = this.#told.filter(({ stream }) => stream > (gap ?? from));
    if (all.length === 0) return undefined;
    const newest = all.slice(-limit);
    return timelineOf(newest, gap !== undefined || newest.length < all.length, `s${(newest[0]?.stream ?? 1) - 1}`);
  }

  messages({ dir, from = this.now, limit }: Query): HistoryPage {
    if (dir === "b") this.#fetchMissing(from, limit);
    const found = this.#told.toSorted(byDepth).filter((one) => isAfter(one, from) === (dir === "f"));
    const page = (dir === "b" ? found.reverse() : found).slice(0, limit);
    const last = page.at(-1);
    return {
      chunk: page.filter(({ isHidden }) => !isHidden).map(({ event }) => event),
      state: [],
      ...(last && { end: `t${last.depth}_${dir === "b" ? last.stream - 1 : last.stream}` }),
    };
  }

  context(eventId: string) {
    const found = this.#told.find(({ event }) => event.event_id === eventId);
    if (!found) throw new HomeserverError({ kind: "NotFound", message: `nobody has said ${eventId}` });
    return { event: found.event, end: `t${found.depth}_${found.stream}` };
  }

  /** Fetches what a page would leave out. */
  #fetchMissing(from: string, limit: number): void {
    const before = this.#missing.filter((one) => !isAfter({ ...one, stream: 0 }, from)).slice(-limit);
    this.#told.push(...before);
    this.#missing = this.#missing.filter((one) => !before.includes(one));
  }
}

const byDepth = (one: Told, other: Told): number => one.depth - other.depth || one.stream - other.stream;

function isAfter({ depth, stream }: Told, position: string): boolean {
  if (position.startsWith("s")) return stream > Number(position.slice(1));
  const [ofDepth = 0, ofStream = 0] = position.slice(1).split("_").map(Number);
  return depth > ofDepth || (depth === ofDepth && stream > ofStream);
}

function timelineOf(told: readonly Told[], limited: boolean, prev_batch: string): JoinedRoomSync {
  return {
    timeline: { events: told.filter(({ isHidden }) => !isHidden).map(({ event }) => event), limited, prev_batch },
  };
}

function eventOf(event_id: string, time: number, more: Partial<MatrixEvent>): MatrixEvent {
  return {
    event_id,
    type: "m.room.message",
    sender: "@ada:test",
    origin_server_ts: 1_700_000_000_000 + time * 1000,
    content: { msgtype: "m.text", body: event_id },
    ...more,
  };
}
