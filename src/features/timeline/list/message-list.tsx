import { type Ref, useCallback, useImperativeHandle, useLayoutEffect, useMemo, useRef, useState } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import type { CompletionSource } from "../../../common/controls/editor/completion-source.ts";
import type { FieldForm } from "../../../common/controls/editor/use-field-editor.ts";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import type { MessageParts } from "../../../common/controls/messages/message-parts.ts";
import { previewsOf } from "../../../common/controls/messages/message-preview.tsx";
import type { PollClock } from "../../../common/controls/messages/poll-clock.ts";
import { useSpoilerReveals } from "../../../common/controls/messages/spoiler-reveals.ts";
import { usePinQuestions } from "../../../common/controls/messages/use-pin-questions.ts";
import type { SenderActions } from "../../../common/controls/people/profile-host.ts";
import type { PictureSource } from "../../../common/controls/pictures/picture-source.ts";
import { nameColouringIn } from "../../../common/controls/room-drawing.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { PageStores } from "../../../common/core/page-stores.ts";
import type { System } from "../../../common/core/system.ts";
import type { OpenTimeline } from "../../../common/core/timeline/timeline-state.ts";
import type { TimelineStore } from "../../../common/core/timeline/timeline-store.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { EventId, RoomId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { MessageDisplay } from "../../../shared/core-port/settings.ts";
import { type TimelineKey, type TimelineKind, timelineKindOf } from "../../../shared/timeline-key.ts";
import { MessageActingLayer } from "../acting/message-acting-layer.tsx";
import type { RoomOffering } from "../acting/message-offers.ts";
import { useDeleteQuestion } from "../acting/use-delete-question.ts";
import { useMessageActing } from "../acting/use-message-acting.ts";
import { useMessageEditing } from "../editing/use-message-editing.ts";
import type { LinksHost } from "../link-card/links-host.ts";
import type { PlaybackStore } from "../players/playback-store.ts";
import { usePollHost } from "../polls/use-poll-host.ts";
import { usePollWriting } from "../polls/use-poll-writing.ts";
import { OlderPlaceholder } from "../row/placeholder-rows.tsx";
import type { RowHost } from "../row/row-host.ts";
import { RowMarkStore } from "../row/row-marks.ts";
import type { RowActions } from "../row/use-row-actions.ts";
import { JumpBar } from "./jump-bar.tsx";
import { ListScrolling, type PositionKeeper } from "./list-scrolling.ts";
import styles from "./message-list.module.css";
import { MessageRows, useMosaics } from "./message-rows.tsx";
import { NewMessagesBar } from "./new-messages-bar.tsx";
import { PointedRow } from "./pointed-row.ts";
import { selectedRowsText } from "./selected-rows.ts";
import { useJumping, useRequestedJump, type WaitingJump } from "./use-jumping.ts";
import { useListGates } from "./use-list-gates.ts";
import { useMessageFocus } from "./use-message-focus.ts";
import { useReading } from "./use-reading.ts";
import { useSpokenArrivals } from "./use-spoken-arrivals.ts";

const NO_ROWS: readonly MessageItem[] = [];

/** A timeline always takes replies and edits. */
const HOST_ANSWERS = { reply: true, edit: true };

export interface MessageListHandle {
  readonly focusNewest: () => void;
  /** Scrolls by a page: up, or down. */
  readonly turnPage: (by: -1 | 1) => void;
  /** Keeps where the reader is, for when the room is opened again. */
  readonly keepPlace: () => void;
}

/** What of a page stays in view when it is turned. */
const PAGE_OVERLAP = 0.125;

interface MessageListProps {
  readonly core: Core;
  readonly timelineKey: TimelineKey;
  readonly open: OpenTimeline;
  /** The rows are those that the room was left with; its own are on their way. */
  readonly isOpening: boolean;
  readonly timeline: TimelineStore;
  readonly room: RoomSummary | undefined;
  readonly stores: PageStores;
  readonly places: PositionKeeper;
  /** Any time of the present day. */
  readonly today: number;
  readonly pollClock: PollClock;
  /** The window has the keyboard focus. */
  readonly active: boolean;
  readonly playback: PlaybackStore;
  readonly system: System;
  readonly actions: RowActions;
  readonly senders: SenderActions;
  readonly parts: MessageParts;
  readonly display: MessageDisplay;
  readonly fieldForm: FieldForm;
  readonly revealsSpoilers: boolean;
  readonly offering: RoomOffering;
  readonly complete: CompletionSource;
  readonly verifyDevice: () => void;
  readonly openThread: (rootEventId: EventId) => void;
  readonly openRoom: (roomId: RoomId) => void;
  readonly openNewRoom: () => Promise<void>;
  readonly toComposer: () => void;
  readonly ref?: Ref<MessageListHandle> | undefined;
}

/**
 * The rows of one open timeline, and everything that the reader does with them. Its effects run in the order in which
 * they stand here, after each drawing and before it is painted: arrivals are counted, the list is placed, a waiting
 * jump is shown, the edit box is brought into view.
 */
export function MessageList(props: MessageListProps) {
  const { core, timelineKey, open, isOpening, timeline, room, stores, today, active, system, actions, parts } = props;
  const { rows, around } = open;
  const kind = timelineKindOf(timelineKey);
  const scroller = useRef<HTMLDivElement>(null);
  const list = useRef<HTMLOListElement>(null);
  const toComposer = useLatest(props.toComposer);

  const reveals = useSpoilerReveals(props.revealsSpoilers);
  /** What counts as opened, read and arrived. */
  const opened = isOpening ? NO_ROWS : rows;
  const reading = useReading({
    rows: opened,
    unread: open.unread,
    around,
    active,
    markerShown: opened.some((row) => row.kind === "ReadMarker"),
    scroller,
    list,
    timeline,
  });

  useSpokenArrivals({ rows: opened, list, isLive: around === undefined, active });

  const [scrolling] = useState(() => new ListScrolling());
  const keepsFoot = useStore(scrolling.keepsFoot);
  const [marks] = useState(() => new RowMarkStore());
  const [pointed] = useState(() => new PointedRow(marks));
  const waiting = useRef<WaitingJump>(undefined);
  useLayoutEffect(() => {
    if (!scroller.current || !list.current) return;
    scrolling.drawn({
      roomId: timelineKey.roomId,
      rows,
      isOpening,
      around,
      scroller: scroller.current,
      list: list.current,
      places: props.places,
      askOlderPage: (trigger) => timeline.askOlderPage(trigger),
      askNewerPage: (trigger) => timeline.askNewerPage(trigger),
      returnToLive: () => timeline.jumpToPresent(),
      jumpWaits: () => waiting.current !== undefined,
      reported: reading.reported,
    });
  });
  useLayoutEffect(() => () => scrolling.close(), [scrolling]);

  const focusEvent = useLatest((eventId: EventId) => focus.focusEvent(eventId));
  const { jump, toPresent } = useJumping({ rows, around, kind, list, timeline, waiting, scrolling, focusEvent });
  const led = useLatest(async (eventId: EventId) => {
    if (kind === "Room" || (await timeline.loadBackTo(eventId))) jump(eventId);
  });
  useRequestedJump(stores.jumps, isOpening ? undefined : timelineKey, led);

  const { timelinePictures } = stores;
  const pictures = useCallback<PictureSource>(
    (itemId, width, height) => timelinePictures.picture(timelineKey, itemId, width, height),
    [timelinePictures, timelineKey],
  );
  const previewOf = previewsOf({ nowMs: today, reveals, system, pictures });
  const confirmDelete = useDeleteQuestion(actions, previewOf);
  const pinning = usePinQuestions(core, timelineKey.roomId, previewOf);
  const pollWriting = usePollWriting(core, timelineKey);
  const polls = usePollHost(props.pollClock, rows, pollWriting);
  const editing = useMessageEditing({
    edits: stores.edits,
    timelineKey,
    rows,
    list,
    scrolling,
    confirmDelete,
    toComposer,
  });
  const mosaics = useMosaics(rows, parts.formsMosaics, editing.open?.itemId);

  const openThread = useLatest(props.openThread);
  const openRoom = useLatest(props.openRoom);
  const openNewRoom = useLatest(props.openNewRoom);
  const verifyDevice = useLatest(props.verifyDevice);
  const acting = useMessageActing({
    actions,
    marks,
    host: HOST_ANSWERS,
    room: props.offering,
    reply: ({ itemId, senderName, isOwn }) => {
      stores.replies.set({ ...timelineKey, itemId, senderName, own: isOwn });
      toComposer();
    },
    edit: editing.actions.start,
    createThread: ({ eventId }) => {
      if (eventId !== undefined) openThread(eventId);
    },
    endPoll: pollWriting.end,
    ...pinning,
    confirmDelete,
  });
  const focus = useMessageFocus({ rows, folded: mosaics.joined, scroller, list, marks, acting, toComposer });
  const gates = useListGates({ rows, folded: mosaics.joined, list, focusInView: focus.focusInView });
  useImperativeHandle(
    props.ref,
    () => ({
      focusNewest: focus.focusNewest,
      turnPage: (by) => {
        const height = scroller.current?.clientHeight ?? 0;
        scrolling.turned(by);
        scroller.current?.scrollBy({ top: by * (1 - PAGE_OVERLAP) * height });
      },
      keepPlace: scrolling.keepPlace,
    }),
    [focus, scrolling],
  );

  const colouring = nameColouringIn(room);
  const { display, senders, fieldForm, complete, playback } = props;
  const links = useMemo(
    (): LinksHost => ({
      core,
      timelineKey,
      pictures: (itemId, width, height) => timelinePictures.linkPicture(timelineKey, itemId, width, height),
      open: actions.openLink,
    }),
    [core, timelineKey, timelinePictures, actions],
  );
  const host = useMemo(
    (): RowHost => ({
      timeline: kind,
      display,
      parts,
      colouring,
      pictures,
      players: { playback, timelineKey },
      links,
      polls,
      senders,
      actions,
      acting,
      editing: { ...editing.actions, emoji: core, form: fieldForm, complete },
      marks,
      pointed,
      jump,
      readOn: scrolling.readOn,
      openThread,
      openRoom,
      openNewRoom,
      verifyDevice,
    }),
    [
      kind,
      display,
      parts,
      colouring,
      pictures,
      playback,
      timelineKey,
      links,
      polls,
      senders,
      actions,
      acting,
      editing.actions,
      core,
      fieldForm,
      complete,
      marks,
      pointed,
      jump,
      scrolling,
      openThread,
      openRoom,
      openNewRoom,
      verifyDevice,
    ],
  );

  return (
    <>
      <NewMessagesBar unseen={reading.unseen} today={today} onJump={jump} onMarkRead={reading.markRead} />
      <div {...gates.before} className={styles.gate} />
      <ScrollArea
        ref={scroller}
        bar="Regular"
        className={styles.scroller}
        contentClassName={classNames(
          styles.content,
          kind === "Room" && styles.atFoot,
          (around || keepsFoot) && styles.past,
        )}
        onScroll={() => {
          pointed.scrolled();
          scrolling.scrolled();
        }}
      >
        {open.paging.kind === "Loading" && rows[0]?.kind !== "TimelineStart" && <OlderPlaceholder pulses={active} />}
        <ol
          ref={list}
          aria-label={listLabel(kind, room)}
          data-rows-at={kind === "Room" ? "Foot" : "Top"}
          className={styles.list}
          onKeyDown={(event) => {
            gates.keyDown(event);
            focus.keyDown(event);
          }}
          onBlur={focus.blurred}
          onCopy={(event) => {
            const text = selectedRowsText(event.currentTarget);
            if (text === undefined) return;
            event.clipboardData.setData("text/plain", text);
            event.preventDefault();
          }}
        >
          <MessageRows
            rows={rows}
            drawsMarker={!isOpening}
            mosaics={mosaics}
            host={host}
            today={today}
            reveals={reveals}
            edit={editing.open}
            room={kind === "Room" ? room : undefined}
          />
        </ol>
      </ScrollArea>
      <div {...gates.behind} className={styles.gate} />
      {kind === "Room" && (
        <JumpBar aroundEvent={around !== undefined} farFromPresent={scrolling.farFromPresent} onJump={toPresent} />
      )}
      <MessageActingLayer acting={acting} rows={rows} picker={core} />
    </>
  );
}

function listLabel(kind: TimelineKind, room: RoomSummary | undefined): string {
  if (kind === "Thread") return "Messages in the thread";
  return room ? `Messages in ${room.displayName}` : "Messages";
}
