/*
 * Draws the bar that counts the unread messages and offers to jump to the first of them or to mark
 * them as read. What it shows comes from the store of unseen messages; both buttons only call
 * back, and the bar goes once that store no longer asks for it.
 */
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { sinceTime } from "../../../common/controls/time-texts.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { useStorePart } from "../../../common/core/use-store.ts";
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import styles from "./new-messages-bar.module.css";
import { barShows, type UnseenState } from "./unseen.ts";

interface NewMessagesBarProps {
  readonly unseen: ReadableStore<UnseenState>;
  readonly today: number;
  readonly onJump: (eventId: EventId) => void;
  readonly onMarkRead: () => void;
}

/** Tells over the list's top of the messages that the reader has not seen, while they are out of view. */
export function NewMessagesBar({ unseen, today, onJump, onMarkRead }: NewMessagesBarProps) {
  // `nextUnseen` keeps the same run object while nothing in it changes, so a report that alters
  // only the view can leave this part as it was.
  const run = useStorePart(unseen, (state) => (barShows(state) ? state.run : undefined));
  if (!run) return null;
  const { count, sinceMs, firstEventId } = run;
  return (
    <section aria-label="New messages" data-over-list="Top" className={styles.bar}>
      <button
        type="button"
        className={classNames(styles.button, styles.text, ring.ring)}
        onClick={() => onJump(firstEventId)}
      >
        {newMessagesText(count, sinceMs, today)}
      </button>
      <button type="button" className={classNames(styles.button, ring.ring)} onClick={() => onMarkRead()}>
        Mark As Read
      </button>
    </section>
  );
}

/**
 * Only a count of 1 takes the singular. `now` serves the wording of the time alone; the bar passes
 * `today` for it.
 */
export function newMessagesText(count: number, sinceMs: number, now: number): string {
  return `${count} new ${count === 1 ? "message" : "messages"} since ${sinceTime(sinceMs, now)}`;
}
