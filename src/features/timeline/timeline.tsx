import { type ReactElement, type Ref, useImperativeHandle, useLayoutEffect, useMemo, useRef } from "react";
import type { SenderActions } from "../../common/controls/people/profile-host.ts";
import type { FollowLink } from "../../common/controls/room-menus/room-requests.ts";
import { useRoomCapabilities } from "../../common/controls/room-menus/room-rights.ts";
import { useWindowActive } from "../../common/controls/use-window-active.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { PageStores } from "../../common/core/page-stores.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import type { System } from "../../common/core/system.ts";
import { shownTimeline, type TimelineState, timelineKeyOfState } from "../../common/core/timeline/timeline-state.ts";
import { useStore } from "../../common/core/use-store.ts";
import type { SpaceId } from "../../shared/core-port/identifiers.ts";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import {
  sameTimeline,
  type TimelineKey,
  timelineKeyOf,
  timelineKeyText,
  timelineKindOf,
} from "../../shared/timeline-key.ts";
import { MessageList, type MessageListHandle } from "./list/message-list.tsx";
import { OpeningFailed } from "./opening-failed.tsx";
import type { PlaybackStore } from "./players/playback-store.ts";
import { PlaceholderRows } from "./row/placeholder-rows.tsx";
import styles from "./timeline.module.css";
import { useMessageLook, useRoomOffering } from "./timeline-reads.ts";
import { useTimelineExits } from "./use-timeline-exits.ts";

export interface TimelineHandle {
  /** Puts the keyboard focus on the newest message. */
  readonly focusNewest: () => void;
  /** Scrolls by a page: up, or down. */
  readonly turnPage: (by: -1 | 1) => void;
}

interface TimelineProps {
  readonly core: Core;
  readonly timelineKey: TimelineKey;
  readonly room: RoomSummary | undefined;
  readonly spaceId: SpaceId | undefined;
  readonly reading: PageStores;
  readonly clock: () => number;
  readonly playback: PlaybackStore;
  readonly system: System;
  readonly senders: SenderActions;
  readonly openThread: (key: Required<TimelineKey>, root?: MessageLine) => void;
  readonly opener: Pick<RoomOpener, "open" | "openMade">;
  /** Puts the keyboard focus into the message box; or a text that could not go where it was meant to, and that alone. */
  readonly toComposer: (written?: string) => void;
  readonly followLink: FollowLink;
  /** Something hides the messages: those that come meanwhile are not seen. */
  readonly covered?: boolean;
  readonly ref?: Ref<TimelineHandle>;
}

/** The messages of a room or thread. The timeline is open as long as the view stands. */
export function Timeline(props: TimelineProps) {
  const { core, room, spaceId, reading, clock, playback, system, senders } = props;
  const { opener, openThread, toComposer, followLink } = props;
  const { roomId, threadRootId } = props.timelineKey;
  const timelineKey = useMemo(() => timelineKeyOf(roomId, threadRootId), [roomId, threadRootId]);
  const kind = timelineKindOf(timelineKey);
  const store = kind === "Thread" ? reading.threadTimeline : reading.timeline;
  const state = shownState(useStore(store), timelineKey);
  const isCovered = useStore(reading.covered) || props.covered;
  const active = useWindowActive() && !isCovered;
  const list = useRef<MessageListHandle>(null);

  // Read while the timeline opens: rows that came before it would be drawn twice.
  const rights = useRoomCapabilities(core, roomId);
  const offering = useRoomOffering(core, roomId, kind, rights);
  const look = useMessageLook(core, rights);
  const { verification, leftTexts } = reading;
  const exits = useTimelineExits(roomId, {
    ...{ core, verification, leftTexts, opener, openThread, toComposer, followLink },
  });

  // Before the page is painted: what a room was left with is there at once.
  useLayoutEffect(() => {
    const place = kind === "Room" ? reading.roomPositions.positionOf(timelineKey.roomId) : undefined;
    const eventId = place?.kind === "AtRow" ? place.eventId : undefined;
    store.open(timelineKey, place && eventId !== undefined ? { eventId, leftAtMs: place.leftAtMs } : undefined);
    return () => {
      // The list itself stays until the next room's rows come; its reader may be back before that.
      list.current?.keepPlace();
      store.close();
    };
  }, [store, timelineKey, kind, reading]);
  useImperativeHandle(
    props.ref,
    () => ({
      focusNewest: () => list.current?.focusNewest(),
      turnPage: (by) => list.current?.turnPage(by),
    }),
    [],
  );

  const open = state && shownTimeline(state);
  const messages = open && (
    <MessageList
      key={timelineKeyText(timelineKey)}
      ref={list}
      {...{ core, timelineKey, room, spaceId, clock, playback, system, senders, look, offering, exits, open, active }}
      isOpening={state !== open}
      stores={reading}
    />
  );
  const before = useRef<ReactElement>(undefined);
  useLayoutEffect(() => {
    if (messages || state?.kind === "Failed") before.current = messages;
  });

  return (
    <section aria-label={kind === "Thread" ? "Thread timeline" : "Timeline"} className={styles.timeline}>
      {state?.kind === "Failed" ? (
        <OpeningFailed room={room} timeline={kind} onTryAgain={() => store.openAgain()} />
      ) : (
        // The messages shown before stay until the placeholder comes: no empty list flashes up between two rooms.
        <div className={styles.messages} inert={!messages}>
          {messages ?? before.current}
        </div>
      )}
      {state?.kind === "Opening" && !messages && <PlaceholderRows pulses={active} />}
    </section>
  );
}

/** The store's state, unless it still is, or already is, another timeline's. */
function shownState(state: TimelineState, key: TimelineKey): TimelineState | undefined {
  const shown = timelineKeyOfState(state);
  return shown && sameTimeline(shown, key) ? state : undefined;
}
