/*
 * Draws one thread of the list as a single button, so a click anywhere on the row picks it.
 * threadTitle names the thread from its root message and repliesText words the count, while the
 * unread tag and the latest reply appear only where the entry has them.
 */
import { RowButton } from "../../common/controls/buttons/row-button.tsx";
import { NewTag } from "../../common/controls/marks/new-tag.tsx";
import { repliesText, ThreadPreview } from "../../common/controls/messages/thread-preview.tsx";
import type { ThreadEntry } from "../../shared/core-port/reading.ts";
import styles from "./thread-row.module.css";
import { threadTitle } from "./use-thread-title.ts";

interface ThreadRowProps {
  readonly thread: ThreadEntry;
  readonly onPick: () => void;
}

/** One thread: what began it, who did, and the latest reply. */
export function ThreadRow({ thread, onPick }: ThreadRowProps) {
  // latest can be absent although replyCount is above 0, so neither is derived from the other.
  const { root, latest, replyCount, hasUnread } = thread;
  return (
    <RowButton selected={false} inCard onClick={onPick} className={styles.row}>
      <span className={styles.title}>{threadTitle(root)}</span>
      <span className={styles.facts}>
        <span className={styles.replies}>{repliesText(replyCount)}</span>
        <span className={styles.starter}>started by {root.senderName}</span>
        {hasUnread && <NewTag />}
      </span>
      {latest && <ThreadPreview line={latest} className={styles.latest} />}
    </RowButton>
  );
}
