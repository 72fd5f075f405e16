/*
 * Draws an open timeline as a scrolling list and joins the hooks that place the reader, move the
 * focus and supply the rows with what they draw. The scroller and the list element come from
 * `useReaderPlace`, and the focus and the gates work on the same list. Scrolling, keys and copying
 * are caught here and handed on to these helpers. The parent steers the list from outside through
 * the handle in `ref`.
 */
import { type Ref, useImperativeHandle } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { OpenTimeline } from "../../../common/core/timeline/timeline-state.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { TimelineKind } from "../../../shared/timeline-key.ts";
import { MessageActingLayer } from "../acting/message-acting-layer.tsx";
import { OlderPlaceholder } from "../row/placeholder-rows.tsx";
import { type RowHostInputs, useRowHost } from "../row/use-row-host.ts";
import { JumpBar } from "./jump-bar.tsx";
import styles from "./message-list.module.css";
import { MessageRows, useMosaics } from "./message-rows.tsx";
import { NewMessagesBar } from "./new-messages-bar.tsx";
import { selectedRowsText } from "./selected-rows.ts";
import { useListGates } from "./use-list-gates.ts";
import { useMessageFocus } from "./use-message-focus.ts";
import { useReaderPlace } from "./use-reader-place.ts";

export interface MessageListHandle {
  readonly focusNewest: () => void;
  /** Scrolls by a page: up, or down. */
  readonly turnPage: (by: -1 | 1) => void;
  /** Keeps where the reader is, for when the room is opened again. */
  readonly keepPlace: () => void;
}

/**
 * They include all that `useRowHost` takes, so the component hands it its props whole.
 */
interface MessageListProps extends RowHostInputs {
  readonly open: OpenTimeline;
  /** The rows are those that the room was left with; its own are on their way. */
  readonly isOpening: boolean;
  /** The window has the keyboard focus. */
  readonly active: boolean;
  readonly ref?: Ref<MessageListHandle> | undefined;
}

/**
 * The rows of one open timeline, and everything that the reader does with them. The hooks stand in the order in which
 * their effects must run: the list is placed before an edit box is brought into view.
 */
export function MessageList(props: MessageListProps) {
  const { core, timelineKey, open, isOpening, room, stores, active, look, exits } = props;
  const { rows, around } = open;
  // `focus` is declared further down, so this may be called only once the render has passed that
  // line, as from an effect or an event. A call while `useReaderPlace` itself runs would throw.
  const focusEvent = (eventId: EventId): void => focus.focusEvent(eventId);
  const place = useReaderPlace({ timelineKey, open, isOpening, active, stores, focusEvent });
  const { scroller, list, scrolling } = place;
  // Read as a store so that a change draws the list anew: the `past` class below depends on it, as
  // it does on `around`.
  const keepsFoot = useStore(scrolling.keepsFoot);
  const { host, today, reveals, edit } = useRowHost(props, rows, place);
  const { timeline: kind, acting, marks, pointed } = host;
  // Needs `edit`, and so comes after `useRowHost`: a message under edit gets a row of its own.
  // `joined` holds the rows that another row draws; the focus and the gates are given the same
  // set.
  const mosaics = useMosaics(rows, look.parts.formsMosaics, edit?.itemId);
  const folded = mosaics.joined;
  const focus = useMessageFocus({ rows, folded, scroller, list, marks, acting, toComposer: exits.toComposer });
  const gates = useListGates({ rows, folded, list, focusInView: focus.focusInView });
  // The handle is made anew when `focus` or `scrolling` is another object. Were they left out of
  // the dependencies, the parent could go on calling functions of an earlier render.
  useImperativeHandle(
    props.ref,
    () => ({ focusNewest: focus.focusNewest, turnPage: scrolling.turnPage, keepPlace: scrolling.keepPlace }),
    [focus, scrolling],
  );

  // The gates and the placeholder for older messages stand outside the `ol`. An item more among
  // its children would shift the indexes by which `itemAt` goes from a row to its element.
  return (
    <>
      <NewMessagesBar unseen={place.unseen} today={today} onJump={place.jump} onMarkRead={place.markRead} />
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
          // Puts off the marking of the row under the pointer until scroll events have ceased for
          // a while.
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
            // Both handlers get each key that is pressed in the list, the gates first.
            gates.keyDown(event);
            focus.keyDown(event);
          }}
          onBlur={focus.blurred}
          onCopy={(event) => {
            // Reading the text moves the document's selection from row to row and then puts it
            // back. A selection within a single row gives undefined, and the browser copies it in
            // its own way.
            const text = selectedRowsText(event.currentTarget);
            if (text === undefined) return;
            event.clipboardData.setData("text/plain", text);
            // Without this the browser would copy the selection itself, and the text set above
            // would be lost.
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
            edit={edit}
            room={kind === "Room" ? room : undefined}
          />
        </ol>
      </ScrollArea>
      <div {...gates.behind} className={styles.gate} />
      {kind === "Room" && (
        <JumpBar
          aroundEvent={around !== undefined}
          farFromPresent={scrolling.farFromPresent}
          onJump={place.toPresent}
        />
      )}
      <MessageActingLayer acting={acting} rows={rows} picker={core} />
    </>
  );
}

/**
 * The list's accessible name. The thread is asked for first, so its label never names a room, even
 * where one is given.
 */
function listLabel(kind: TimelineKind, room: RoomSummary | undefined): string {
  if (kind === "Thread") return "Messages in the thread";
  return room ? `Messages in ${room.displayName}` : "Messages";
}
