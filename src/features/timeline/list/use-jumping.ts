import { type RefObject, useEffect, useMemo, useRef } from "react";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { OpeningRequests } from "../../../common/core/opening-requests.ts";
import type { Jump } from "../../../common/core/places/room-opener.ts";
import { stillIdle } from "../../../common/core/reader-input.ts";
import type { OpenTimeline } from "../../../common/core/timeline/timeline-state.ts";
import type { TimelineStore } from "../../../common/core/timeline/timeline-store.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { sameTimeline, type TimelineKey, type TimelineKind } from "../../../shared/timeline-key.ts";
import { JumpHighlight } from "./jump-highlight.ts";
import type { ListScrolling } from "./list-scrolling.ts";
import { itemOfEvent } from "./row-geometry.ts";

const NOT_LOADED: Readonly<Record<TimelineKind, string>> = {
  Room: "The message could not be loaded.",
  Thread: "The message is not loaded in this thread.",
};

/** The jump whose rows were asked for and have not been shown yet. */
interface WaitingJump {
  readonly eventId: EventId;
  /** The timeline around the event has opened. */
  readonly opened: boolean;
}

interface JumpingOptions {
  readonly rows: readonly MessageItem[];
  readonly around: OpenTimeline["around"];
  readonly kind: TimelineKind;
  readonly list: RefObject<HTMLElement | null>;
  readonly timeline: TimelineStore;
  readonly scrolling: ListScrolling;
  readonly focusEvent: (eventId: EventId) => void;
}

interface Jumping {
  readonly jump: (eventId: EventId) => void;
  readonly toPresent: () => void;
  /** A jump waits for its rows. */
  readonly waits: () => boolean;
  /** To be called after each drawing, once the list is placed: shows the jump that waits, if its rows have come. */
  readonly drawn: () => void;
}

/** Brings a message into the middle of the list and lights it up, loading the rows round it where they are missing. */
export function useJumping(options: JumpingOptions): Jumping {
  const { rows, around, kind, timeline, scrolling } = options;
  const toast = useToast();
  const waiting = useRef<WaitingJump>(undefined);
  const highlight = useRef<JumpHighlight>(undefined);
  /** Whether the jump was asked for by the keyboard, which goes along unless the reader has moved on since. */
  const isByKey = useRef<() => boolean>(() => false);

  const show = (eventId: EventId): boolean => {
    const item = options.list.current && itemOfEvent(options.list.current, rows, eventId);
    if (!item) return false;
    scrolling.showInMiddle(item);
    highlight.current ??= new JumpHighlight();
    highlight.current.show(item);
    // Not while the rows are being drawn.
    if (isByKey.current()) queueMicrotask(() => options.focusEvent(eventId));
    isByKey.current = () => false;
    return true;
  };

  const fail = (): void => {
    waiting.current = undefined;
    toast({ kind: "Failure", text: NOT_LOADED[kind] });
  };

  const isDrawn = (): boolean => {
    const open = timeline.snapshot();
    return open.kind === "Open" && open.rows === rows;
  };

  const showWaiting = useLatest(() => {
    const jump = waiting.current;
    if (!jump) return;
    if (show(jump.eventId)) {
      waiting.current = undefined;
    } else if (jump.opened && rows.length > 0 && isDrawn()) {
      // The rows round the event are there, but not the event itself.
      fail();
      timeline.jumpToPresent();
    }
  });

  useEffect(() => () => highlight.current?.stop(), []);

  const jump = useLatest(async (eventId: EventId) => {
    isByKey.current = document.activeElement?.matches("button:focus-visible") ? stillIdle() : () => false;
    if (show(eventId)) return;
    const asked = { eventId, opened: false };
    waiting.current = asked;
    const outcome = await timeline.jumpTo(eventId);
    if (waiting.current !== asked) return;
    if (outcome === "NotLoaded") fail();
    else if (outcome === "Dropped") waiting.current = undefined;
    else {
      waiting.current = { eventId, opened: true };
      // The first rows may have been drawn already, and no others may come.
      showWaiting();
    }
  });

  const toPresent = useLatest(() => {
    if (around) timeline.jumpToPresent();
    else scrolling.toEnd();
  });

  return useMemo(
    () => ({
      jump: (eventId: EventId) => void jump(eventId),
      toPresent,
      waits: () => waiting.current !== undefined,
      drawn: showWaiting,
    }),
    [jump, toPresent, showWaiting],
  );
}

/** Takes the jump that the opening of the room or thread asked for, once the list stands. */
export function useRequestedJump(
  jumps: OpeningRequests<Jump>,
  key: TimelineKey | undefined,
  jump: (eventId: EventId) => unknown,
): void {
  const request = useStore(jumps);
  const isOurs = request !== undefined && key !== undefined && sameTimeline(request, key);
  const roomId = key?.roomId;
  // biome-ignore lint/correctness/useExhaustiveDependencies(request): a second one to the same message is a jump too.
  useEffect(() => {
    if (!isOurs || roomId === undefined) return;
    const timer = setTimeout(() => {
      const taken = jumps.take(roomId);
      if (taken) jump(taken.eventId);
    });
    return () => clearTimeout(timer);
  }, [request, isOurs, roomId, jumps, jump]);
}
