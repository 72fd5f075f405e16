import type { RoomView } from "../events/room-view.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventStore, Segment } from "../storage/event-store.ts";
import type { EventSource } from "./event-source.ts";
import { FETCHED_EVENTS, FIRST_EVENTS, type History, SMALL_GAP_PAGES } from "./history.ts";
import { beginWalk, type Walk } from "./walk.ts";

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
  { room, roomId }: Pick<RoomView, "room" | "roomId">,
  aroundEventId: string | undefined,
): Promise<History> {
  /** The first loaded event, as positions move when segments join. None before the first has come. */
  let oldest: string | undefined;
  let end: End = { is: "Present" };
  /** The segment that new events joined by the last look. */
  let liveSegment: number | undefined;
  let fetching: Promise<void> | undefined;
  /** Where the store leads no further, its events are shown. Once it is through, those follow that the sync has told since. */
  let walk: Walk | undefined;
  /** The room's newest event when the walk began: later ones can have their place in what was read by then. */
  let newestThen: string | undefined;

  const isWalking = (): boolean => walk?.isThrough === false;
  const newest = (): string | undefined => {
    const live = events.live(room);
    return live && events.stepFrom(room, live.segment, 1);
  };
  /** Where the loaded events begin. */
  const start = (): { readonly segment: number | undefined; readonly position?: number } =>
    (oldest === undefined ? undefined : events.placeOf(oldest)) ?? { segment: liveSegment };
  const firstRun = (): Segment | undefined => {
    const { segment } = start();
    return segment === undefined ? undefined : events.segment(room, segment);
  };
  /** Where they end. The sync may have taken the last of them over to what it brought after a gap. */
  const last = (): ReturnType<EventStore["placeOf"]> => {
    if (end.is === "Present") return undefined;
    const { segment } = start();
    const place = events.placeOf(end.eventId);
    if (segment === undefined || place?.segment === segment) return place;
    end = { ...end, eventId: events.stepFrom(room, segment, 1) ?? end.eventId };
    return events.placeOf(end.eventId);
  };
  const isLast = (segment: number, from: { readonly before: number } | { readonly after: number }): boolean =>
    events.stepFrom(room, segment, 1, from) === undefined;

  const beginAtPresent = (): void => {
    walk = undefined;
    end = { is: "Present" };
    liveSegment = events.live(room)?.segment;
    oldest = liveSegment === undefined ? undefined : events.stepFrom(room, liveSegment, FIRST_EVENTS);
  };

  /** Sees whether a gap came before the room's newest events, or was closed. */
  const followPresent = (): void => {
    if (isWalking() || (end.is !== "Present" && end.is !== "Gap")) return;
    const live = events.live(room)?.segment;
    if (end.is === "Present" && live === liveSegment) return;
    const { segment } = start();
    if (segment === live) {
      end = { is: "Present" };
      liveSegment = live;
    } else if (end.is === "Present") {
      const before = segment === undefined ? undefined : events.stepFrom(room, segment, 1);
      if (before === undefined) beginAtPresent();
      else end = { is: "Gap", eventId: before };
    }
  };

  const walkFrom = (eventIds: readonly string[], before: string | undefined, after: string | undefined): Walk => {
    newestThen = newest();
    walk = beginWalk(source, roomId, eventIds, { before, after });
    return walk;
  };
  /** Goes on beyond the ends of a run that a gap follows: only the live one grows in the store. */
  const walkOn = async ({ segment, before, after }: Segment): Promise<Walk> => {
    const shown = ids();
    const eventIds = events.idsBetween(room, segment, walk && start().position, undefined);
    const behind = after || (await source.positionOf(roomId, eventIds.at(-1)));
    if (!walk) {
      const begun = walkFrom(eventIds, before, behind);
      begun.beginWith(shown.at(0) ?? "");
      begun.endWith(shown.at(-1) ?? "");
      return begun;
    }
    walk.goOn(eventIds, behind);
    newestThen = newest();
    return walk;
  };
  /** Once the walk is through, what the sync has told since it began joins on, a gap too. */
  const joinPresent = (): void => {
    if (!walk?.isThrough) return;
    if (newestThen === undefined) {
      beginAtPresent();
      return;
    }
    end = { is: "Present" };
    oldest = newestThen;
    liveSegment = start().segment;
    followPresent();
  };

  const beginAround = async (eventId: string): Promise<void> => {
    end = { is: "Earlier", eventId };
    const segment = events.runOf(room, eventId);
    if (segment === undefined) {
      const place = await source.positionOf(roomId, eventId);
      const begun = walkFrom([eventId], place, place);
      await Promise.all([begun.older(FIRST_AROUND), begun.newer(FIRST_AROUND)]);
      joinPresent();
      return;
    }
    const position = events.placeOf(eventId)?.position ?? 0;
    oldest = events.stepFrom(room, segment, FIRST_AROUND, { before: position }) ?? eventId;
    end = { is: "Earlier", eventId: events.stepFrom(room, segment, FIRST_AROUND, { after: position }) ?? eventId };
  };

  const ids = (): readonly string[] => {
    const walked = walk?.eventIds ?? [];
    if (isWalking()) return walked;
    followPresent();
    const { segment, position } = start();
    if (segment === undefined) return walked;
    const stored = events.idsBetween(room, segment, position, last()?.position);
    oldest ??= stored[0];
    return walk ? [...new Set([...walked, ...stored])] : stored;
  };

  const reachBack = (count: number): boolean => {
    if (walk) return false;
    const { segment, position } = start();
    if (segment === undefined) return false;
    const found = events.stepFrom(room, segment, count, position === undefined ? {} : { before: position });
    oldest = found ?? oldest;
    return found !== undefined;
  };

  /** Reaches further on in the store; gives whether it could. */
  const stepOn = (count: number): boolean => {
    const from = last();
    if (!from || end.is === "Present") return true;
    const { segment } = from;
    const found = events.stepFrom(room, segment, count, { after: from.position });
    if (found !== undefined) end = { ...end, eventId: found };
    const reached = events.placeOf(end.eventId)?.position ?? from.position;
    if (segment !== events.live(room)?.segment || !isLast(segment, { after: reached })) return found !== undefined;
    end = { is: "Present" };
    liveSegment = segment;
    return true;
  };

  const fetchOlder = (run: Segment): Promise<void> => {
    fetching ??= source.page(roomId, run, FETCHED_EVENTS).finally(() => {
      fetching = undefined;
    });
    return fetching;
  };
  const fetchAhead = (): void => {
    const { position } = start();
    const run = firstRun();
    if (!run?.before || run.after !== undefined || position === undefined) return;
    const ahead = events.stepFrom(room, run.segment, EVENTS_AHEAD, { before: position });
    const before = ahead === undefined ? undefined : events.placeOf(ahead)?.position;
    if (before !== undefined && !isLast(run.segment, { before })) return;
    // Whoever needs what could not be fetched asks again, and is told why.
    fetchOlder(run).catch(() => undefined);
  };

  if (aroundEventId === undefined) beginAtPresent();
  else await beginAround(aroundEventId);

  return {
    get isLive() {
      return end.is === "Present";
    },
    get isBehind() {
      return end.is === "Gap" || end.is === "Cut";
    },
    get isComplete() {
      if (walk) return walk.isWhole;
      const { segment, position } = start();
      if (segment === undefined) return true;
      const isWhole = events.segment(room, segment)?.before === undefined;
      return isWhole && (position === undefined || isLast(segment, { before: position }));
    },
    ids,
    reachBack,

    async older(count) {
      if (walk) return walk.older(count);
      // A room of which little is known opens with hardly any: the first page makes up for it.
      const wanted = Math.max(count, FIRST_EVENTS - ids().length);
      for (let asked = false; ; asked = true) {
        if (reachBack(wanted)) {
          fetchAhead();
          return;
        }
        const run = firstRun();
        if (run?.before === undefined || asked) return;
        if (run.after !== undefined) return (await walkOn(run)).older(count);
        await fetchOlder(run);
      }
    },

    async newer(count) {
      if (!isWalking()) {
        if (stepOn(count)) return;
        const run = firstRun();
        if (run) await walkOn(run);
      }
      await walk?.newer(count);
      joinPresent();
    },

    async closeGap() {
      for (let page = 0; page < SMALL_GAP_PAGES && end.is === "Gap" && !isWalking(); page += 1) {
        const live = events.live(room);
        if (live?.before === undefined) return;
        await source.page(roomId, live, FETCHED_EVENTS);
        followPresent();
      }
    },

    toPresent() {
      if (end.is === "Gap" || end.is === "Cut") beginAtPresent();
    },

    beginWith(eventId) {
      if (walk?.beginWith(eventId)) return;
      walk = undefined;
      oldest = eventId;
    },

    endWith(eventId) {
      walk?.endWith(eventId);
      end = { is: "Cut", eventId };
    },
  };
}
