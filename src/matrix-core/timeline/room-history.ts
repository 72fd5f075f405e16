import type { RoomView } from "../events/room-view.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventStore, Segment } from "../storage/event-store.ts";
import type { EventSource } from "./event-source.ts";
import { FETCHED_EVENTS, FIRST_EVENTS, type History, SMALL_GAP_PAGES } from "./history.ts";
import { Walk } from "./walk.ts";

const FIRST_AROUND = 25;

/** With fewer events before the loaded ones, the next are fetched ahead of the reader. */
const EVENTS_AHEAD = 50;

/** How the loaded events end. All but the present end with an event of their own. */
type End =
  /** With the room's newest event: the next ones join on. */
  | { readonly is: "Present" }
  /** Somewhere before the present, as the reader came to an older event from elsewhere. */
  | { readonly is: "Earlier"; readonly eventId: string }
  /** At a gap: the room goes on in a segment of its own until that is read back to here. */
  | { readonly is: "Gap"; readonly eventId: string }
  /** Where those after it were let go of. */
  | { readonly is: "Cut"; readonly eventId: string };

/** A room's history: from its newest event, or around an older one. */
export async function roomHistory(
  { events }: Pick<SessionContext, "events">,
  source: EventSource,
  view: Pick<RoomView, "room" | "roomId">,
  aroundEventId: string | undefined,
): Promise<History> {
  const history = new RoomHistory(events, source, view);
  if (aroundEventId === undefined) history.beginAtPresent();
  else await history.beginAround(aroundEventId);
  return history;
}

class RoomHistory implements History {
  readonly #events: EventStore;
  readonly #source: EventSource;
  readonly #room: number;
  readonly #roomId: string;
  /** The first loaded event, as positions move when segments join. None before the first has come. */
  #oldest: string | undefined;
  #end: End = { is: "Present" };
  /** The segment that new events joined by the last look. */
  #liveSegment: number | undefined;
  #fetching: Promise<void> | undefined;
  /** Where the store leads no further, its events are shown. Once it is through, those follow that the sync has told since. */
  #walk: Walk | undefined;
  /** The room's newest event when the walk began: later ones can have their place in what was read by then. */
  #newestThen: string | undefined;

  constructor(events: EventStore, source: EventSource, { room, roomId }: Pick<RoomView, "room" | "roomId">) {
    this.#events = events;
    this.#source = source;
    this.#room = room;
    this.#roomId = roomId;
  }

  beginAtPresent(): void {
    this.#walk = undefined;
    this.#end = { is: "Present" };
    this.#liveSegment = this.#events.live(this.#room)?.segment;
    this.#oldest =
      this.#liveSegment === undefined ? undefined : this.#events.stepFrom(this.#room, this.#liveSegment, FIRST_EVENTS);
  }

  async beginAround(eventId: string): Promise<void> {
    this.#end = { is: "Earlier", eventId };
    const segment = this.#events.runOf(this.#room, eventId);
    if (segment === undefined) {
      const place = await this.#source.positionOf(this.#roomId, eventId);
      const walk = this.#beginWalk([eventId], place, place);
      await Promise.all([walk.older(FIRST_AROUND), walk.newer(FIRST_AROUND)]);
      this.#joinPresent();
      return;
    }
    const position = this.#events.placeOf(eventId)?.position ?? 0;
    const step = (from: { readonly before: number } | { readonly after: number }): string =>
      this.#events.stepFrom(this.#room, segment, FIRST_AROUND, from) ?? eventId;
    this.#oldest = step({ before: position });
    this.#end = { is: "Earlier", eventId: step({ after: position }) };
  }

  get isLive(): boolean {
    return this.#end.is === "Present";
  }

  get isBehind(): boolean {
    return this.#end.is === "Gap" || this.#end.is === "Cut";
  }

  get isComplete(): boolean {
    if (this.#walk) return this.#walk.isWhole;
    const { segment, position } = this.#start();
    if (segment === undefined) return true;
    const isWhole = this.#events.segment(this.#room, segment)?.before === undefined;
    return isWhole && (position === undefined || this.#isLast(segment, { before: position }));
  }

  ids(): readonly string[] {
    const walked = this.#walk?.eventIds ?? [];
    if (this.#isWalking) return walked;
    this.#followPresent();
    const { segment, position } = this.#start();
    if (segment === undefined) return walked;
    const stored = this.#events.idsBetween(this.#room, segment, position, this.#last()?.position);
    this.#oldest ??= stored[0];
    return this.#walk ? [...new Set([...walked, ...stored])] : stored;
  }

  reachBack(count: number): boolean {
    if (this.#walk) return false;
    const { segment, position } = this.#start();
    if (segment === undefined) return false;
    const from = position === undefined ? {} : { before: position };
    const found = this.#events.stepFrom(this.#room, segment, count, from);
    this.#oldest = found ?? this.#oldest;
    return found !== undefined;
  }

  async older(count: number): Promise<void> {
    if (this.#walk) return this.#walk.older(count);
    // A room of which little is known opens with hardly any: the first page makes up for it.
    const wanted = Math.max(count, FIRST_EVENTS - this.ids().length);
    for (let asked = false; ; asked = true) {
      if (this.reachBack(wanted)) {
        this.#fetchAhead();
        return;
      }
      const run = this.#firstRun();
      if (run?.before === undefined || asked) return;
      if (run.after !== undefined) return (await this.#walkOn(run)).older(count);
      await this.#fetchOlder(run);
    }
  }

  async newer(count: number): Promise<void> {
    if (!this.#isWalking) {
      if (this.#stepOn(count)) return;
      const run = this.#firstRun();
      if (run) await this.#walkOn(run);
    }
    await this.#walk?.newer(count);
    this.#joinPresent();
  }

  async closeGap(): Promise<void> {
    for (let page = 0; page < SMALL_GAP_PAGES && this.#end.is === "Gap" && !this.#isWalking; page += 1) {
      const live = this.#events.live(this.#room);
      if (live?.before === undefined) return;
      await this.#source.page(this.#roomId, live, FETCHED_EVENTS);
      this.#followPresent();
    }
  }

  toPresent(): void {
    if (this.isBehind) this.beginAtPresent();
  }

  beginWith(eventId: string): void {
    if (this.#walk?.beginWith(eventId)) return;
    this.#walk = undefined;
    this.#oldest = eventId;
  }

  endWith(eventId: string): void {
    this.#walk?.endWith(eventId);
    this.#end = { is: "Cut", eventId };
  }

  get #isWalking(): boolean {
    return this.#walk?.isThrough === false;
  }

  /** Goes on beyond the ends of a run that a gap follows: only the live one grows in the store. */
  async #walkOn({ segment, before, after }: Segment): Promise<Walk> {
    const shown = this.ids();
    const eventIds = this.#events.idsBetween(this.#room, segment, this.#walk && this.#start().position, undefined);
    const behind = after || (await this.#source.positionOf(this.#roomId, eventIds.at(-1)));
    const walk = this.#walk;
    if (!walk) {
      const begun = this.#beginWalk(eventIds, before, behind);
      begun.beginWith(shown.at(0) ?? "");
      begun.endWith(shown.at(-1) ?? "");
      return begun;
    }
    walk.goOn(eventIds, behind);
    this.#newestThen = this.#newest();
    return walk;
  }

  #beginWalk(eventIds: readonly string[], before: string | undefined, after: string | undefined): Walk {
    this.#newestThen = this.#newest();
    this.#walk = new Walk(this.#source, this.#roomId, eventIds, before, after);
    return this.#walk;
  }

  #newest(): string | undefined {
    const live = this.#events.live(this.#room);
    return live && this.#events.stepFrom(this.#room, live.segment, 1);
  }

  /** Once the walk is through, what the sync has told since it began joins on, a gap too. */
  #joinPresent(): void {
    if (!this.#walk?.isThrough) return;
    if (this.#newestThen === undefined) {
      this.beginAtPresent();
      return;
    }
    this.#end = { is: "Present" };
    this.#oldest = this.#newestThen;
    this.#liveSegment = this.#start().segment;
    this.#followPresent();
  }

  /** Reaches further on in the store; gives whether it could. */
  #stepOn(count: number): boolean {
    const last = this.#last();
    if (!last || this.#end.is === "Present") return true;
    const { segment } = last;
    const found = this.#events.stepFrom(this.#room, segment, count, { after: last.position });
    if (found !== undefined) this.#end = { ...this.#end, eventId: found };
    const reached = this.#events.placeOf(this.#end.eventId)?.position ?? last.position;
    if (segment !== this.#events.live(this.#room)?.segment || !this.#isLast(segment, { after: reached })) {
      return found !== undefined;
    }
    this.#end = { is: "Present" };
    this.#liveSegment = segment;
    return true;
  }

  /** Sees whether a gap came before the room's newest events, or was closed. */
  #followPresent(): void {
    if (this.#isWalking || (this.#end.is !== "Present" && this.#end.is !== "Gap")) return;
    const live = this.#events.live(this.#room)?.segment;
    if (this.#end.is === "Present" && live === this.#liveSegment) return;
    const { segment } = this.#start();
    if (segment === live) {
      this.#end = { is: "Present" };
      this.#liveSegment = live;
    } else if (this.#end.is === "Present") {
      const last = segment === undefined ? undefined : this.#events.stepFrom(this.#room, segment, 1);
      if (last === undefined) this.beginAtPresent();
      else this.#end = { is: "Gap", eventId: last };
    }
  }

  /** Where the loaded events begin. */
  #start(): { readonly segment: number | undefined; readonly position?: number } {
    const place = this.#oldest === undefined ? undefined : this.#events.placeOf(this.#oldest);
    return place ?? { segment: this.#liveSegment };
  }

  /** Where they end. The sync may have taken the last of them over to what it brought after a gap. */
  #last(): ReturnType<EventStore["placeOf"]> {
    if (this.#end.is === "Present") return undefined;
    const { segment } = this.#start();
    const place = this.#events.placeOf(this.#end.eventId);
    if (segment === undefined || place?.segment === segment) return place;
    const eventId = this.#events.stepFrom(this.#room, segment, 1) ?? this.#end.eventId;
    this.#end = { ...this.#end, eventId };
    return this.#events.placeOf(eventId);
  }

  #firstRun(): Segment | undefined {
    const { segment } = this.#start();
    return segment === undefined ? undefined : this.#events.segment(this.#room, segment);
  }

  #isLast(segment: number, from: { readonly before: number } | { readonly after: number }): boolean {
    return this.#events.stepFrom(this.#room, segment, 1, from) === undefined;
  }

  #fetchOlder(run: Segment): Promise<void> {
    this.#fetching ??= this.#source.page(this.#roomId, run, FETCHED_EVENTS).finally(() => {
      this.#fetching = undefined;
    });
    return this.#fetching;
  }

  #fetchAhead(): void {
    const { position } = this.#start();
    const run = this.#firstRun();
    if (!run?.before || run.after !== undefined || position === undefined) return;
    const ahead = this.#events.stepFrom(this.#room, run.segment, EVENTS_AHEAD, { before: position });
    const before = ahead === undefined ? undefined : this.#events.placeOf(ahead)?.position;
    if (before !== undefined && !this.#isLast(run.segment, { before })) return;
    // Whoever needs what could not be fetched asks again, and is told why.
    this.#fetchOlder(run).catch(() => undefined);
  }
}
