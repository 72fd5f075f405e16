/*
 * Draws one message as a list item, in the default or the compact form. The row takes its marks
 * (pointed, focused, card open) from the host's store by item id and derives from them whether it
 * is lit and whether its toolbar shows. Both forms share the sender's name, the text and the
 * parts, and differ in where time and name stand. Pointer moves, jumps, menus and edits go back
 * through the host, so the row keeps no state of its own.
 */
import { memo, type PointerEvent, type ReactNode } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { contextMenuOf } from "../../../common/controls/menus/context-menu.ts";
import { MessageBoundary } from "../../../common/controls/messages/message-boundary.tsx";
import { isFaded, rowLabel } from "../../../common/controls/messages/message-item.ts";
import { MessageText } from "../../../common/controls/messages/message-text.tsx";
import { ReaderFaces, type ReaderFacesProps } from "../../../common/controls/messages/reader-faces.tsx";
import { ReplyQuote } from "../../../common/controls/messages/reply-quote.tsx";
import type { SpoilerReveals } from "../../../common/controls/messages/spoiler-reveals.ts";
import { PersonName } from "../../../common/controls/people/person-name.tsx";
import { SenderAvatar } from "../../../common/controls/people/sender-avatar.tsx";
import { IN_THE_CLEAR, TrustMark } from "../../../common/controls/people/verification-marks.tsx";
import { gutterTime, headerTime } from "../../../common/controls/time-texts.ts";
import { EDITED_SINCE, type EditingState } from "../../../common/core/timeline/edit-store.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { offersAnything } from "../acting/message-offers.ts";
import { MessageToolbar } from "../acting/message-toolbar.tsx";
import { EditBox } from "../editing/edit-box.tsx";
import { PollEndLine } from "../polls/poll-end-line.tsx";
import { LongText } from "./long-text.tsx";
import styles from "./message-row.module.css";
import { rowDescription } from "./row-description.ts";
import type { RowHost } from "./row-host.ts";
import { useRowMarks } from "./row-marks.ts";
import { RowParts, type RowPartsProps, type RowPartsState } from "./row-parts.tsx";
import { SenderButton } from "./sender-button.tsx";

/**
 * The props are handed on whole to the content, so whatever is added here reaches the text and the
 * parts too. A new value of `today` gets past the memo and redraws the row, even if it falls on
 * the same day.
 */
export interface MessageRowProps extends RowPartsProps {
  /** Any time of the present day: header times are worded by the day, so rows need no clock. */
  readonly today: number;
  readonly reveals: SpoilerReveals;
  /** The message stands right below the line of the new ones. */
  readonly isFirstNew: boolean;
  /** The reader edits the message. */
  readonly edit: EditingState | undefined;
}

/** One message of a timeline. */
export const MessageRow = memo(function MessageRow(props: MessageRowProps) {
  // `memo` compares the props by identity, so a changed message has to come as a new `item`; one
  // changed in place would not redraw the row.
  const { item, host, today, edit } = props;
  const { itemId } = item;
  const { acting } = host;
  const { pointed, focused, cardOpen } = useRowMarks(host.marks, itemId);
  // An open card holds the row as the focus does, so the row stays lit when the pointer moves from
  // it onto the card.
  const isHeld = cardOpen || focused;
  const isLit = pointed || isHeld;
  // Whether there is anything to offer decides on both the toolbar and the context menu.
  const acts = offersAnything(acting.offersOf(item));
  // Without offers no opener is passed on. Otherwise the card opens at the point that the menu was
  // asked for.
  const openMenu = contextMenuOf(
    acts ? (point) => acting.openCard("Menu", item, { kind: "Point", ...point }) : undefined,
  );
  const isCompact = host.display === "Compact";
  // The readers' faces give way while the message is edited.
  const showsReaders = host.parts.readerFaces && !edit;

  // The pointer is watched on the body alone, so the lines about ended polls below it do not light
  // the row. Being lit is not enough for the toolbar: it also stays away during an edit and in a
  // mosaic. The row is in the tab order only while it is marked as focused. The boundary lies
  // inside the list item, so the item and its label stand outside it.
  return (
    <li
      aria-label={rowLabel(item, today)}
      aria-description={rowDescription(props)}
      tabIndex={focused ? 0 : undefined}
      data-group={item.continuesGroup ? "Continues" : "Start"}
      data-highlighted={item.isHighlighted}
      data-held={isHeld}
      data-lit={isLit}
      data-pointed={pointed}
      data-focused={focused}
      data-send-state={item.sendState}
      className={classNames(styles.row, isCompact && styles.compact, ring.ring)}
      onContextMenu={openMenu}
    >
      <MessageBoundary content={item}>
        <div
          className={styles.body}
          onPointerEnter={(event) => isOwnPointer(event) && host.pointed.entered(itemId)}
          onPointerLeave={() => host.pointed.left(itemId)}
        >
          {acts && !edit && !props.mosaic && isLit && (
            <MessageToolbar item={item} acting={acting} className={styles.toolbar} />
          )}
          {item.reply && (
            <ReplyQuote reply={item.reply} colouring={host.colouring} onJump={jumpTo(host, item.replyEventId)} />
          )}
          <div className={classNames(styles.line, showsReaders && styles.read)}>
            {isCompact ? (
              <CompactContent {...props} isLit={isLit} showsTime={!item.continuesGroup || isLit || !!edit} />
            ) : (
              <DefaultContent {...props} isLit={isLit} />
            )}
            {showsReaders && <ReaderFaces {...readersOf(props)} className={styles.readers} />}
          </div>
        </div>
        {item.pollEndLines.map((line) => (
          <PollEndLine key={line.pollEventId} line={line} colouring={host.colouring} today={today} onJump={host.jump} />
        ))}
      </MessageBoundary>
    </li>
  );
});

/** The pointer on a card that was opened from within the row is reported here too. */
const isOwnPointer = ({ currentTarget, target }: PointerEvent): boolean =>
  target instanceof Node && currentTarget.contains(target);

/** Whoever has read up to a picture of a mosaic is shown beside the whole. */
function readersOf({ item, mosaic = [item] }: MessageRowProps): Pick<ReaderFacesProps, "faces" | "further"> {
  // Without a mosaic the message stands for itself. Two pictures with one and two named readers,
  // and 5 and no further ones, give three faces and 5 further.
  return {
    faces: mosaic.flatMap(({ readBy }) => readBy),
    further: mosaic.reduce((sum, { furtherReaders = 0 }) => sum + furtherReaders, 0),
  };
}

/**
 * Without an event id there is nowhere to jump, so the quote gets no handler at all instead of one
 * that does nothing.
 */
const jumpTo = ({ jump }: RowHost, eventId: string | undefined): (() => void) | undefined =>
  eventId === undefined ? undefined : () => jump(eventId);

type ContentProps = MessageRowProps & Pick<RowPartsState, "isLit">;

/** The sender's face and name over the first message of a group, and the times of the others beside them. */
function DefaultContent(props: ContentProps) {
  // The gutter is drawn for each message, with the avatar at the start of a group and the time
  // after that, so the texts stay in one column. A message without a timestamp leaves out the
  // time, never the gutter.
  const { item, host, today } = props;
  const { timestampMs } = item;
  return (
    <>
      <div className={styles.gutter}>
        {item.continuesGroup ? (
          timestampMs !== undefined && <time className={styles.gutterTime}>{gutterTime(timestampMs)}</time>
        ) : (
          <SenderButton item={item} senders={host.senders} kind="Avatar">
            <SenderAvatar item={item} />
          </SenderButton>
        )}
      </div>
      <div className={styles.content}>
        {!item.continuesGroup && (
          <div className={styles.header}>
            <SenderName item={item} host={host} />
            {timestampMs !== undefined && <time className={styles.headerTime}>{headerTime(timestampMs, today)}</time>}
          </div>
        )}
        <RowText {...props} />
        <RowParts {...props} />
      </div>
    </>
  );
}

/** Time and name lead into the first line of every message. */
function CompactContent({ showsTime, ...props }: ContentProps & { readonly showsTime: boolean }) {
  // `showsTime` is taken out here and changes only an attribute: the time element stays in place
  // when hidden, so styles can keep its room. Unlike the default form, this one names the sender
  // on each message, also within a group.
  const { item, host, edit } = props;
  return (
    <div className={styles.content}>
      <div data-editing={edit !== undefined} className={styles.compactLine}>
        <span data-lead="" className={styles.lead}>
          <time data-time={showsTime ? "Shown" : "Hidden"} className={styles.leadTime}>
            {item.timestampMs === undefined ? "" : gutterTime(item.timestampMs)}
          </time>
          <SenderName item={item} host={host} />
        </span>
        <div data-below-lead={startsBelowLead(item)} className={styles.compactText}>
          <RowText {...props} />
        </div>
      </div>
      <div className={styles.compactParts}>
        <RowParts {...props} />
      </div>
    </div>
  );
}

/** Code and quotations don't flow round the lead. */
function startsBelowLead({ rich: [block] }: Pick<MessageItem, "rich">): boolean {
  // Only the first block decides, as it alone stands beside the lead. A paragraph with
  // `quoteDepth` 0 flows on, one with 1 starts below, and an empty text counts as flowing.
  return block !== undefined && (block.kind === "Code" || block.quoteDepth > 0);
}

/**
 * The mark for a message in the clear goes with the name, so it shows wherever the name does: in
 * the default form at the start of a group, in the compact form on each message. Without a palette
 * index the name takes the first colour.
 */
function SenderName({ item, host }: Pick<MessageRowProps, "item" | "host">) {
  return (
    <>
      <SenderButton item={item} senders={host.senders} kind="Name">
        <PersonName
          name={item.senderName}
          paletteIndex={item.senderAvatarIndex ?? 0}
          colouring={host.colouring}
          className={styles.name}
        />
      </SenderButton>
      {item.isInTheClear && <TrustMark words={IN_THE_CLEAR} mark="InTheClear" className={styles.trust} />}
    </>
  );
}

function RowText({ item, host, reveals, edit }: MessageRowProps): ReactNode {
  // The card has the question.
  if (item.poll) return null;
  // Built before the question of editing, since the text may be needed above the edit box as well.
  // A cut text goes to the component that can fetch more of it.
  const text = item.isCut ? (
    <LongText item={item} host={host} reveals={reveals} />
  ) : (
    <MessageText item={item} reveals={reveals} faded={isFaded(item)} onOpenLink={host.actions.openLink} />
  );
  if (!edit) return text;
  // These functions are called without their object, so they must not rely on `this`. If the
  // message was edited since, its present text stands above the box, letting the reader compare it
  // with the draft. The box knows nothing of the item; saving adds it here.
  const { core, complete, save, cancel, keep } = host.editing;
  return (
    <>
      {edit.failure === EDITED_SINCE && text}
      <EditBox
        edit={edit}
        core={core}
        complete={complete}
        onSave={(markdown) => save(item, markdown)}
        onCancel={cancel}
        onGone={keep}
      />
    </>
  );
}
