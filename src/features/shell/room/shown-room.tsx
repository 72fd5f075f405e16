import { memo, type ReactNode, useCallback, useLayoutEffect, useMemo, useRef } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import type { ProfileHost, SenderActions } from "../../../common/controls/people/profile-host.ts";
import type { RoomDrawing } from "../../../common/controls/room-drawing.ts";
import type { RoomRequests } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { PageStores } from "../../../common/core/page-stores.ts";
import type { MemberListStore } from "../../../common/core/people/member-list-store.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { System } from "../../../common/core/system.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { timelineKeyOf } from "../../../shared/timeline-key.ts";
import { Composer, type ComposerHandle } from "../../composer/composer.tsx";
import type { SearchFieldState } from "../../search/field/use-search-field-state.ts";
import type { SearchRun, SearchSorting } from "../../search/results/use-search-run.ts";
import type { PlaybackStore } from "../../timeline/players/playback-store.ts";
import { Timeline, type TimelineHandle } from "../../timeline/timeline.tsx";
import { fillsContent, takenIn } from "../column/column-state.ts";
import type { ColumnToggles } from "../column/use-column-toggles.ts";
import type { PeopleOperations } from "../people/use-people-layer.ts";
import { CaughtFocus, OTHER_OR_POINTED } from "./caught-focus.tsx";
import { FileDrop } from "./file-drop.tsx";
import { RoomHeader } from "./room-header.tsx";
import { RoomSide } from "./room-side.tsx";
import styles from "./shown-room.module.css";
import { useNarrow } from "./use-narrow.ts";
import { isInThread, useTypingAnywhere } from "./use-typing-anywhere.ts";

/**
 * What a conversation and a panel beside it need, in pixels. In less a panel that the reader opens takes the
 * conversation's place, and the room's standing panel lies over it.
 */
const WIDTH_FOR_BOTH = 700;

/** What the open room's views share. */
export interface ShownRoomProps {
  readonly core: Core;
  /** None while the place's lists do not hold the room. */
  readonly room: RoomSummary | undefined;
  readonly roomId: RoomId;
  readonly place: Place;
  readonly spaceId: SpaceId | undefined;
  readonly drawing: RoomDrawing;
  readonly notices: ReactNode;
  readonly columns: ColumnToggles;
  readonly people: PeopleOperations;
  readonly requests: RoomRequests;
  readonly profileHost: ProfileHost;
  readonly reading: PageStores;
  readonly composing: PageStores;
  readonly memberList: MemberListStore;
  readonly search: SearchFieldState;
  readonly sort: SearchSorting;
  readonly searchRun: SearchRun;
  readonly avatars: AvatarImages;
  readonly clock: () => number;
  readonly system: System;
  readonly playback: PlaybackStore;
  readonly afterLeaving: (roomId: RoomId) => void;
  readonly opener: RoomOpener;
}

// A change of the column or the header draws neither of them.
export const SteadyTimeline = memo(Timeline);
export const SteadyComposer = memo(Composer);

/** The handles by which a message list and its message box hand the focus to one another. */
export function useFocusHandOver() {
  const timeline = useRef<TimelineHandle>(null);
  const composer = useRef<ComposerHandle>(null);
  const toComposer = useCallback(() => composer.current?.focus(), []);
  const toMessages = useCallback(() => timeline.current?.focusNewest(), []);
  const turnPage = useCallback((by: -1 | 1) => timeline.current?.turnPage(by), []);
  return { timeline, composer, toComposer, toMessages, turnPage };
}

/** The open room: its header, messages and message box, and the column beside them. */
export function ShownRoom(props: ShownRoomProps) {
  const { core, room, roomId, spaceId, drawing, notices, columns, people, opener } = props;
  const { reading, composing, avatars, clock, system, playback, afterLeaving } = props;
  const { timeline, composer, toComposer, toMessages, turnPage } = useFocusHandOver();
  const timelineKey = useMemo(() => timelineKeyOf(roomId), [roomId]);
  const senders = useMemo<SenderActions>(
    () => ({
      openCard: (person, target) => people.actions.openCard(person, roomId, target),
      openMenu: (person, point, target) => people.openMenu(person, roomId, point, target),
    }),
    [people, roomId],
  );
  const splitView = useStore(core.settingFlag("ThreadSplitView"));
  const [isNarrow, measured] = useNarrow(WIDTH_FOR_BOTH);
  const width = isNarrow ? "Narrow" : "Wide";
  const taken = takenIn(columns.column, roomId);
  const panelFills = fillsContent(taken, splitView, width);
  const { openThread, putPanelAside } = columns.operations;
  // The message to which the reader is led would come to lie under the panel.
  const isLedTo = useStore(reading.jumps)?.roomId === roomId;
  useLayoutEffect(() => {
    if (isLedTo && panelFills) putPanelAside();
  }, [isLedTo, panelFills, putPanelAside]);
  const isOurs = (element: Element): boolean => !panelFills && !isInThread(element);
  useTypingAnywhere(isOurs, toComposer);
  return (
    <div ref={measured} className={styles.room} data-panel={panelFills ? "FillsContent" : undefined}>
      <div className={styles.header}>
        <RoomHeader {...props} width={width} />
      </div>
      <div className={styles.notices}>{notices}</div>
      <FileDrop composer={composer} className={styles.timeline}>
        <SteadyTimeline
          ref={timeline}
          {...{
            core,
            timelineKey,
            room,
            spaceId,
            reading,
            clock,
            avatars,
            playback,
            system,
            senders,
            opener,
            toComposer,
          }}
          openThread={openThread}
          covered={panelFills}
        />
      </FileDrop>
      <div className={styles.composer}>
        <SteadyComposer
          key={roomId}
          ref={composer}
          {...{ core, timelineKey, room, drawing, spaceId, composing, avatars, toMessages, turnPage }}
          {...{ afterLeaving, opener }}
          timeline={reading.timeline}
        />
      </div>
      <div className={classNames(styles.side, isNarrow && !taken && styles.over)}>
        <RoomSide {...props} width={width} senders={senders} fills={panelFills} />
      </div>
      <CaughtFocus key={roomId} catches={isOurs} onLost={toComposer} takesFrom={OTHER_OR_POINTED} />
    </div>
  );
}
