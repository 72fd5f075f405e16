import { type RefObject, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { metricsOf } from "../../../common/controls/focus/scroll-metrics.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { endInGap, type OpenTimeline } from "../../../common/core/timeline/timeline-state.ts";
import type { TimelineStore } from "../../../common/core/timeline/timeline-store.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { RoomUnread } from "../../../shared/core-port/rooms.ts";
import { isShortcutPressed } from "../../../shared/shortcuts/shortcut-catalogue.ts";
import { echoesOf } from "./echoes.ts";
import { placeOf } from "./row-geometry.ts";
import { seesNewest } from "./scroll-places.ts";
import { barShows, nextUnseen, UNSEEN_AT_OPENING, type UnseenEvent, type UnseenState } from "./unseen.ts";

interface ReadingOptions {
  readonly rows: readonly MessageItem[];
  readonly unread: RoomUnread | undefined;
  readonly around: OpenTimeline["around"];
  readonly active: boolean;
  /** The divider of the unread messages stands in the list. */
  readonly markerShown: boolean;
  readonly scroller: RefObject<HTMLElement | null>;
  readonly list: RefObject<HTMLElement | null>;
  readonly timeline: TimelineStore;
}

interface Reading {
  readonly unseen: ReadableStore<UnseenState>;
  /** To be called whenever the list has come to rest. */
  readonly reported: () => void;
  readonly markRead: () => void;
}

/** Follows what the reader has seen of the open timeline, and tells the core each time it is a new newest row. */
export function useReading(options: ReadingOptions): Reading {
  const { rows, unread, around, active, timeline } = options;
  const [unseen] = useState(() => new ValueStore<UnseenState>(UNSEEN_AT_OPENING));
  const sent = useRef<ReadonlySet<ItemId>>(undefined);
  const newestReported = useRef<ItemId>(undefined);
  const send = useCallback((event: UnseenEvent) => unseen.set(nextUnseen(unseen.snapshot(), event)), [unseen]);

  useLayoutEffect(() => {
    // What waited already as the room opened says nothing of those who open it.
    const echoes = echoesOf(rows);
    sent.current ??= echoes;
    // One that was refused long ago comes into view as the list reaches the present.
    const underWay = echoesOf(rows.filter(({ sendState }) => sendState !== "Failed"));
    if (!underWay.isSubsetOf(sent.current)) send({ kind: "Done" });
    // While the list ends in a gap they are not in it.
    sent.current = sent.current.union(echoes);
  }, [rows, send]);

  const reported = useLatest(() => {
    const scroller = options.scroller.current;
    const list = options.list.current;
    if (!scroller || !list) return;
    const isBehind = endInGap(rows);
    const standsAtEnd = (!around || around.newer.kind === "NewestReached") && seesNewest(metricsOf(scroller));
    const atEnd = standsAtEnd && !isBehind;
    const { run } = unseen.snapshot();
    const firstPlace = run ? placeOf(scroller, list, rows, run.firstEventId) : "NotLoaded";
    send({ kind: "Reported", report: { firstPlace, atEnd, active } });
    const newest = rows.findLast(({ isLocalEcho }) => !isLocalEcho)?.itemId;
    // Behind a gap the core waits for it before it goes on at the newest messages, whoever looks. Elsewhere it counts as read
    // what stands before it: not before its reader can see how much that is.
    const isAwaited = (active && unread !== undefined) || isBehind;
    if (!isAwaited || !standsAtEnd || newest === undefined || newest === newestReported.current) return;
    newestReported.current = newest;
    timeline.newestSeen(newest);
  });

  // biome-ignore lint/correctness/useExhaustiveDependencies(active): who comes back to the window sees what stands there.
  useEffect(() => {
    if (unread) send({ kind: "Told", unread });
    reported();
  }, [unread, active, reported, send]);

  const markRead = useLatest(async () => {
    const { run } = unseen.snapshot();
    send({ kind: "Done" });
    if (!(await timeline.markRead()) && run) send({ kind: "MarkFailed", run });
  });

  const pressed = useLatest((event: KeyboardEvent) => {
    if (event.defaultPrevented || event.isComposing || !isShortcutPressed(event, "MarkChannelRead")) return;
    if (options.markerShown || barShows(unseen.snapshot())) void markRead();
  });
  // On the window: whatever else Escape closes takes the press before it comes here.
  useEffect(() => {
    window.addEventListener("keydown", pressed);
    return () => window.removeEventListener("keydown", pressed);
  }, [pressed]);

  return useMemo(() => ({ unseen, reported, markRead: () => void markRead() }), [unseen, reported, markRead]);
}
