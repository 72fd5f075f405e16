/*
 * Chooses and draws the panel beside the open room. RoomSide handles the files panel itself and
 * leaves the rest to OtherPanel, where a panel the reader took comes before the room's standing
 * one, the profile or the member list. A thread gets its own timeline, message box and focus
 * handling, and ShownRoom's fills value settles whether it or the main conversation receives
 * typing.
 */
import { type ReactNode, useEffect, useRef, useState } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import { lateView } from "../../../common/controls/late-view.tsx";
import { partnerFaceOf } from "../../../common/controls/people/partner-face.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { timelineKeyText } from "../../../shared/timeline-key.ts";
import { MemberList } from "../../members/member-list.tsx";
import { ProfileColumn } from "../../profiles/card/profile-column.tsx";
import { searchOriginOf } from "../../search/search-origin.ts";
import { ThreadPanel } from "../../threads/thread-panel.tsx";
import { useThreadTitle } from "../../threads/use-thread-title.ts";
import {
  columnPanelOf,
  filesShownOn,
  holdsFiles,
  type RoomWidth,
  type TakenSearch,
  type TakenThread,
  takenIn,
} from "../column/column-state.ts";
import { CaughtFocus } from "./caught-focus.tsx";
import { SteadyComposer, SteadyTimeline, useFocusHandOver } from "./conversation.ts";
import { FileDrop } from "./file-drop.tsx";
import styles from "./room-side.module.css";
import type { ShownRoomProps } from "./shown-room-props.ts";
import { useSenderActions } from "./use-sender-actions.ts";
import { isInThread, THREAD_COLUMN, useTypingAnywhere } from "./use-typing-anywhere.ts";

/**
 * These three views load their modules through dynamic imports. The wrappers are made once at
 * module level, because one made during a render would be a new component type each time and lose
 * its state.
 */
const ModViewColumn = lateView(async () => (await import("../../moderation/mod-view-column.tsx")).ModViewColumn);
const FilesPanel = lateView(async () => (await import("../../room-files/files-panel.tsx")).FilesPanel);
const ResultsPanel = lateView(async () => (await import("../../search/results/results-panel.tsx")).ResultsPanel);

interface RoomSideProps extends ShownRoomProps {
  readonly width: RoomWidth;
  /** The panel takes the conversation's place. */
  readonly fills: boolean;
}

/** The column beside the open room, with the panel that it shows. Without one it takes no width. */
export function RoomSide(props: RoomSideProps): ReactNode {
  const { core, roomId, columns, profileHost } = props;
  const { closePanel, jumpFromPanel } = columns.operations;
  // The files panel is mounted for as long as the column holds it and is merely hidden when not
  // shown, so its state outlasts a spell out of sight.
  return (
    <>
      {holdsFiles(columns.column, roomId) && (
        <div hidden={!filesShownOn(columns.column, roomId)} className={panelClass(props, styles.files)}>
          <FilesPanel
            key={roomId}
            core={core}
            roomId={roomId}
            system={props.system}
            objectUrls={profileHost.stores.objectUrls}
            onJump={jumpFromPanel}
            onClose={() => closePanel("Files")}
          />
        </div>
      )}
      <OtherPanel {...props} />
    </>
  );
}

const panelClass = ({ fills }: RoomSideProps, own: string | undefined) => classNames(own, fills && styles.filling);

/** Every panel but the files. */
function OtherPanel(props: RoomSideProps): ReactNode {
  const { core, room, roomId, columns, people, requests, profileHost, memberList } = props;
  const taken = takenIn(columns.column, roomId);
  const panel = columnPanelOf(room, columns.column, roomId, props.width);
  // Passes undefined once the summary is known, so a listed room does not wait. It stands before
  // the early return because hooks must run on each render.
  const isAwaited = useAwaited(room ? undefined : roomId);
  // Only a standing panel waits for the lists; one that the reader took shows at once.
  if (panel === undefined || (isAwaited && !taken)) return null;
  switch (taken?.kind) {
    case "Thread":
      return (
        <div {...{ [THREAD_COLUMN]: "" }} className={panelClass(props, styles.thread)}>
          <ThreadColumn key={timelineKeyText(taken.key)} {...props} thread={taken} />
        </div>
      );
    case "Search":
      return (
        <div className={panelClass(props, styles.search)}>
          <SearchColumn {...props} taken={taken} />
        </div>
      );
    // RoomSide already draws the files. Returning null here also keeps the standing panel from
    // appearing next to them.
    case "Files":
      return null;
    case "ModView":
      return (
        <div className={panelClass(props, styles.modView)}>
          <ModViewColumn
            core={core}
            profileHost={profileHost}
            target={taken.target}
            onClose={() => columns.operations.closePanel("ModView")}
          />
        </div>
      );
    // Nothing was taken, so the standing panel below is drawn.
    case undefined:
      break;
  }
  if (panel === "Profile") {
    return (
      <div className={styles.profile}>
        <ProfileColumn
          key={roomId}
          host={profileHost}
          person={partnerFaceOf(room)}
          roomId={roomId}
          memberCount={room?.memberCount}
        />
      </div>
    );
  }
  return (
    <div className={styles.members}>
      <MemberList
        key={roomId}
        core={core}
        roomId={roomId}
        store={memberList}
        actions={{
          openCard: (member, row) => people.actions.openCard(member, roomId, row),
          openMenu: (member, point, row) => people.openMenu(member, { roomId }, point, row),
        }}
        requests={requests}
      />
    </div>
  );
}

/** How long a room that no list holds may still come with one. */
const LISTING_MS = 1000;

/** Whether the lists may still tell of an unlisted room, and so whether the profile or the member list belongs there. */
function useAwaited(unlisted: RoomId | undefined): boolean {
  // Remembers which room's wait is over, not just that one is. With A settled after 1000 ms, a
  // switch to B makes settled differ from unlisted in that same render, so B is awaited without
  // any reset.
  const [settled, setSettled] = useState<RoomId>();
  useEffect(() => {
    if (unlisted === undefined) return;
    const timer = setTimeout(() => setSettled(unlisted), LISTING_MS);
    // If B opens 400 ms into A's wait, A's timer is dropped and B gets its full 1000 ms.
    return () => clearTimeout(timer);
  }, [unlisted]);
  return unlisted !== undefined && settled !== unlisted;
}

/** The results stay the same panel when a jump takes them into another room. */
function SearchColumn({ taken, ...props }: RoomSideProps & { readonly taken: TakenSearch }) {
  // A new query takes its origin from the open room, or keeps that of the shown search while the
  // room's summary is unknown.
  const { core, place, room, search, sort, searchRun, columns, clock } = props;
  const { openSearch, jumpFromPanel } = columns.operations;
  return (
    <ResultsPanel
      core={core}
      search={taken}
      roomId={taken.roomId}
      field={search}
      sort={sort}
      run={searchRun}
      clock={clock}
      onSearch={(query) => openSearch(room ? searchOriginOf(place, room) : taken.origin, query)}
      onJump={jumpFromPanel}
    />
  );
}

function ThreadColumn({ thread, ...props }: RoomSideProps & { readonly thread: TakenThread }) {
  const { core, room, spaceId, reading, composing, clock, playback, system, people } = props;
  const { columns, afterLeaving, opener } = props;
  const { openThread, closePanel } = columns.operations;
  const { timeline, composer, toComposer, toMessages, turnPage } = useFocusHandOver();
  // The exact opposite of the test in ShownRoom, which takes typing only when the panel does not
  // fill and the element is outside the thread. Change both together, or a key could reach both
  // boxes or neither.
  const isOurs = (element: Element): boolean => props.fills || isInThread(element);
  useTypingAnywhere(isOurs, toComposer);
  const title = useThreadTitle(core, thread.key, thread.root);
  const timelineKey = thread.key;
  const senders = useSenderActions(people, timelineKey);
  // The caller keys this component by thread, so a different object here means that the same
  // thread was opened again; that moves the focus to its box. On mounting the two are equal and
  // the effect does nothing.
  const shown = useRef(thread);
  useEffect(() => {
    if (shown.current !== thread) toComposer();
    shown.current = thread;
  }, [thread, toComposer]);
  // CaughtFocus takes the focus from any element when the thread first appears, hence the selector
  // that matches everything.
  return (
    <ThreadPanel title={title} onClose={() => closePanel("Thread")}>
      <FileDrop composer={composer} className={styles.threadMessages}>
        <SteadyTimeline
          ref={timeline}
          {...{ core, timelineKey, room, spaceId, reading, clock, playback, system, senders }}
          {...{ openThread, opener, toComposer }}
          followLink={props.requests.followLink}
        />
      </FileDrop>
      <SteadyComposer
        ref={composer}
        {...{ core, timelineKey, room, spaceId, composing, toMessages, turnPage, afterLeaving, opener }}
        threadTitle={title}
        timeline={reading.threadTimeline}
      />
      <CaughtFocus onLost={toComposer} catches={isOurs} takesFrom="*" />
    </ThreadPanel>
  );
}
