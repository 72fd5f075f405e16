/*
 * Draws the lines that can stand under a message's text: the way into its thread, the reason it
 * can't be read, the progress of its upload and the trouble with sending it. The words come from
 * two tables, one keyed by the reason for not decrypting and one by the kind of send failure. The
 * thread line and the not-sent line decide for themselves whether there is anything to show and
 * otherwise draw nothing, so a caller can place them without a check. The same words serve the
 * spoken description of a row through `rowState`, which keeps what is heard in step with what is
 * seen.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { onSinglePress } from "../../../common/controls/buttons/on-single-press.ts";
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import { NewTag } from "../../../common/controls/marks/new-tag.tsx";
import { NOT_SENT_TEXT, NOT_YET_SENT_TEXT } from "../../../common/controls/messages/message-item.ts";
import { repliesText, ThreadPreview } from "../../../common/controls/messages/thread-preview.tsx";
import { readableSize } from "../../../common/controls/readable-size.ts";
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem, SendFailure, Undecryptable } from "../../../shared/core-port/messages.ts";
import type { TimelineKind } from "../../../shared/timeline-key.ts";
import { UNREADABLE_WORDS } from "../unreadable-words.ts";
import styles from "./row-lines.module.css";

interface ThreadLineProps {
  readonly item: Pick<MessageItem, "eventId" | "thread">;
  readonly timeline: TimelineKind;
  readonly onOpen: (rootEventId: EventId) => void;
}

/** Leads from a message of a room to the thread that hangs on it. */
export function ThreadLine({ item: { eventId, thread }, timeline, onOpen }: ThreadLineProps) {
  // A thread is offered in the "Room" timeline alone, and only with an event id, since that id is
  // what `onOpen` receives as the thread's root. A thread without replies counts as none.
  if (timeline !== "Room" || eventId === undefined || !thread || thread.replyCount === 0) return null;
  return (
    <button
      type="button"
      data-thread-line=""
      className={classNames(styles.thread, ring.ring)}
      onClick={() => onOpen(eventId)}
    >
      <span className={styles.replies}>
        {repliesText(thread.replyCount)}
        <Glyph name="CaretRight" className={styles.caret} />
        {thread.hasUnread && <NewTag className={styles.newReplies} />}
      </span>
      {thread.latest && <ThreadPreview line={thread.latest} className={styles.latest} />}
    </button>
  );
}

interface UndecryptableLook {
  readonly text: string;
  readonly icon: GlyphName;
  /** Verifying this device would help. */
  readonly offersVerify: boolean;
}

/**
 * The look most reasons share: a "Prohibit" icon and no button. Entries that differ spread it
 * first and then set their own field, as the later one wins.
 */
const blocked = (text: string): UndecryptableLook => ({ text, icon: "Prohibit", offersVerify: false });

/**
 * The `Record` type demands an entry for each reason, so a new one doesn't compile until it has
 * words here. "HistoryNeedsVerification" is the one entry that brings a button.
 */
const UNDECRYPTABLE_LOOKS: Readonly<Record<Undecryptable, UndecryptableLook>> = {
  WaitingForKey: { ...blocked("Waiting for this message"), icon: "Clock" },
  SentBeforeJoining: blocked("You don't have access to this message"),
  SenderIdentityReset: blocked("Sender's verified digital identity was reset"),
  InsecureDevice: blocked("Sent from an insecure device"),
  HistoryUnavailable: blocked("Historical messages are not available on this device"),
  HistoryNeedsVerification: {
    ...blocked("You need to verify this device for access to historical messages"),
    offersVerify: true,
  },
  WithheldForUnverified: blocked(
    "This message was blocked either because you did not verify your device or because the sender needs to verify your digital identity.",
  ),
  WithheldBySender: blocked("Unable to decrypt message"),
};

/** What a row says under its name, for whoever hears the row alone. */
export function rowState({ undecryptable, ...item }: Pick<MessageItem, "undecryptable" | "sendState" | "sendFailure">) {
  // A message that can't be read says so, whatever its send state. The result is undefined when
  // there is neither trouble, and `rowDescription` filters that out.
  return undecryptable ? UNDECRYPTABLE_LOOKS[undecryptable].text : notSentText(item);
}

/** None for a message that is sent, or on its way without trouble. */
function notSentText({ sendState, sendFailure }: Pick<MessageItem, "sendState" | "sendFailure">): string | undefined {
  // "Failed" is enough by itself, with or without a known failure. "Sending" needs a failure as
  // well: a first attempt under way gives undefined, one held up by "NoAnswer" gives the
  // not-yet-sent text.
  if (sendState === "Failed") return NOT_SENT_TEXT;
  return sendState === "Sending" && sendFailure ? NOT_YET_SENT_TEXT : undefined;
}

interface UndecryptableLineProps {
  readonly reason: Undecryptable;
  readonly onVerifyDevice: () => void;
}

/** Stands in for the text of a message that can't be read here. */
export function UndecryptableLine({ reason, onVerifyDevice }: UndecryptableLineProps) {
  const { text, icon, offersVerify } = UNDECRYPTABLE_LOOKS[reason];
  return (
    <div data-undecryptable={reason} className={styles.undecryptable}>
      <Glyph name={icon} className={styles.reason} />
      <div>
        <p className={styles.sentence}>{text}</p>
        {offersVerify && (
          <Button kind="Secondary" type="button" className={styles.verify} onClick={() => onVerifyDevice()}>
            Verify
          </Button>
        )}
      </div>
    </div>
  );
}

/** How much of a message's file has gone up. */
export function UploadBar({ percent }: { readonly percent: number }) {
  // `percent` is both the spoken value and the width of the filled part. It isn't clamped here, so
  // callers have to keep it from 0 to 100.
  return (
    <div
      role="progressbar"
      aria-label="Upload"
      aria-valuemin={0}
      aria-valuemax={100}
      aria-valuenow={percent}
      className={styles.upload}
    >
      <div className={styles.uploaded} style={{ width: `${percent}%` }} />
    </div>
  );
}

/**
 * Whole sentences, except "Refused", which has no full stop because `reasonOf` goes on after it
 * with a colon and the server's message. `UNREADABLE_WORDS` is merged in, so its wording is shared
 * with other places that use it.
 */
const SEND_FAILURES: Readonly<Record<SendFailure["kind"], string>> = {
  TooLong: "It is too long. Edit it to make it shorter.",
  FileTooLarge: "The file is larger than your homeserver takes.",
  NotAllowed: "You can't write in this room.",
  Blocked: "Something on the way to your homeserver blocked it.",
  NoFile: "The file can't be read any more.",
  NotEncrypted: "It could not be encrypted.",
  Refused: "Your homeserver refused it",
  NoAnswer: "Your homeserver doesn't answer.",
  ServerFault: "Your homeserver has a problem.",
  OtherServer: "The other homeserver doesn't answer, and nobody there could read it.",
  ...UNREADABLE_WORDS,
  Busy: "Your homeserver asks to wait.",
};

/** Why a message was not sent; a refusal that only the homeserver can explain has its words. */
function reasonOf({ kind, message, limit }: SendFailure): string {
  // The size is named only if the limit is known; without one, or with 0, the general sentence of
  // the table is used.
  if (kind === "FileTooLarge" && limit) {
    return `The file is larger than the ${readableSize(limit)} that your homeserver takes.`;
  }
  // A refusal with the message "Too many links." reads "Your homeserver refused it: Too many
  // links.". The other kinds ignore `message`.
  return kind === "Refused" ? `${SEND_FAILURES.Refused}: ${message}` : SEND_FAILURES[kind];
}

interface NotSentLineProps {
  readonly item: Pick<MessageItem, "sendState" | "sendFailure">;
  readonly onRetry: () => void;
  readonly onCancel: () => void;
}

/**
 * Joins the state and its reason in one sentence line: a "Failed" item with the failure
 * "NotAllowed" shows `NOT_SENT_TEXT`, a space, and "You can't write in this room.". Without a
 * failure the state stands alone. Retry and Cancel are offered in both states, also while a
 * message is still "Sending"; that state differs only in its text and an added class.
 */
export function NotSentLine({ item, onRetry, onCancel }: NotSentLineProps) {
  const text = notSentText(item);
  // Compared with undefined, which is how `notSentText` says that there is no trouble to report.
  if (text === undefined) return null;
  return (
    <div className={styles.notSent}>
      <span className={classNames(styles.notSentText, item.sendState === "Sending" && styles.waits)}>
        {item.sendFailure ? `${text} ${reasonOf(item.sendFailure)}` : text}
      </span>
      <div className={styles.notSentButtons}>
        <Button kind="Row" type="button" className={styles.notSentButton} onClick={onSinglePress(onRetry)}>
          Retry
        </Button>
        <Button kind="Row" type="button" className={styles.notSentButton} onClick={onSinglePress(onCancel)}>
          Cancel
        </Button>
      </div>
    </div>
  );
}
