import { type RefObject, useLayoutEffect, useRef, useState } from "react";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { PageStores } from "../../../common/core/page-stores.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import type { OpenTimeline } from "../../../common/core/timeline/timeline-state.ts";
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { type TimelineKey, timelineKindOf } from "../../../shared/timeline-key.ts";
import { ListScrolling, type PositionKeeper } from "./list-scrolling.ts";
import type { UnseenState } from "./unseen.ts";
import { useJumping, useRequestedJump } from "./use-jumping.ts";
import { useReading } from "./use-reading.ts";
import { useSpokenArrivals } from "./use-spoken-arrivals.ts";

const NO_ROWS: readonly MessageItem[] = [];

/** A thread's list keeps no place between its openings. */
const NO_PLACES: PositionKeeper = { keep: () => {}, positionOf: () => undefined, forget: () => {} };

/** One drawing of a list, and who is there to read it. */
interface ReaderPlaceOptions {
  readonly timelineKey: TimelineKey;
  readonly open: OpenTimeline;
  /** The rows are those that the room was left with; its own are on their way. */
  readonly isOpening: boolean;
  /** The window has the keyboard focus. */
  readonly active: boolean;
  readonly stores: PageStores;
  /** Puts the keyboard on the message of an event. */
  readonly focusEvent: (eventId: EventId) => void;
}

export interface ReaderPlace {
  /** To be given to the box that scrolls, and to the list in it with an item for each row. */
  readonly scroller: RefObject<HTMLDivElement | null>;
  readonly list: RefObject<HTMLOListElement | null>;
  readonly scrolling: ListScrolling;
  /** What has come that the reader has not seen. */
  readonly unseen: ReadableStore<UnseenState>;
  readonly markRead: () => void;
  readonly jump: (eventId: EventId) => void;
  readonly toPresent: () => void;
}

/**
 * Where the reader is in a list: it is kept for them, what they have seen there is told, and they can be led elsewhere.
 * After each drawing and before it is painted arrivals are counted, then the list is placed, then a waiting jump is shown.
 */
export function useReaderPlace(options: ReaderPlaceOptions): ReaderPlace {
  const { timelineKey, open, isOpening, active, stores, focusEvent } = options;
  const { rows, around, unread } = open;
  const kind = timelineKindOf(timelineKey);
  const timeline = kind === "Thread" ? stores.threadTimeline : stores.timeline;
  const places = kind === "Thread" ? NO_PLACES : stores.roomPositions;
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLOListElement>(null);

  /** What counts as opened, read and arrived. */
  const opened = isOpening ? NO_ROWS : rows;
  const markerShown = opened.some((row) => row.kind === "ReadMarker");
  const reading = useReading({ rows: opened, unread, around, active, markerShown, scroller, list, timeline });
  useSpokenArrivals({ rows: opened, list, isLive: around === undefined, active });

  const [scrolling] = useState(() => new ListScrolling());
  const jumping = useJumping({ rows, around, kind, list, timeline, scrolling, focusEvent });
  useLayoutEffect(() => {
    if (!scroller.current || !list.current) return;
    scrolling.drawn({
      roomId: timelineKey.roomId,
      rows,
      isOpening,
      around,
      scroller: scroller.current,
      list: list.current,
      places,
      askOlderPage: (trigger) => timeline.askOlderPage(trigger),
      askNewerPage: (trigger) => timeline.askNewerPage(trigger),
      returnToLive: () => timeline.jumpToPresent(),
      jumpWaits: jumping.waits,
      reported: reading.reported,
    });
    jumping.drawn();
  });
  useLayoutEffect(() => () => scrolling.close(), [scrolling]);

  const { jump, toPresent } = jumping;
  const led = useLatest(async (eventId: EventId) => {
    if (kind === "Room" || (await timeline.loadBackTo(eventId))) jump(eventId);
  });
  useRequestedJump(stores.jumps, isOpening ? undefined : timelineKey, led);

  return { scroller, list, scrolling, unseen: reading.unseen, markRead: reading.markRead, jump, toPresent };
}
