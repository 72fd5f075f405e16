/*
 * Shows a room's threads in a card and hands the picked one to the caller. useThreadList supplies
 * the phase, the rows and the paging, and threadListLinesOf turns its state into at most one line
 * of text. That line and the rows are drawn independently, so threads that are already known can
 * stand under a loading or a problem line.
 */
import { LoadMoreButton } from "../../common/controls/buttons/row-button.tsx";
import { HeaderCard } from "../../common/controls/cards/header-card.tsx";
import type { CardOpening } from "../../common/controls/cards/use-card-opening.ts";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { GrowingRows } from "../../common/controls/growing-rows.tsx";
import { StateLine } from "../../common/controls/notices/state-line.tsx";
import { ELLIPSIS } from "../../common/controls/progress-lines.ts";
import { useEscapeCloses } from "../../common/controls/use-escape-closes.ts";
import type { Core } from "../../common/core/core.ts";
import type { EventId, RoomId } from "../../shared/core-port/identifiers.ts";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import styles from "./thread-list-card.module.css";
import { ThreadRow } from "./thread-row.tsx";
import { THREADS } from "./threads-words.ts";
import { type ThreadListStatus, useThreadList } from "./use-thread-list.ts";

const WIDTH = 400;

/** What the card says over its threads. */
interface ThreadListLines {
  /**
   * At most one of the three is set, and none when threads are listed without trouble.
   */
  readonly loading?: string;
  readonly status?: string;
  readonly problem?: string;
}

/**
 * The order of the checks decides which line wins: a refused list is reported even if a later page
 * had failed before. The empty line needs both no threads and no further page. With no threads but
 * more still true the result is {}, and the card offers just its button for the next page.
 */
function threadListLinesOf({ phase, threads, more, moreFailed }: ThreadListStatus): ThreadListLines {
  if (phase === "Loading") return { loading: `Loading threads${ELLIPSIS}` };
  if (phase === "Refused") return { problem: "The threads could not be loaded." };
  if (moreFailed) return { problem: "More threads could not be loaded." };
  return threads.length === 0 && !more ? { status: "There are no threads yet." } : {};
}

interface ThreadListCardProps {
  readonly core: Core;
  readonly roomId: RoomId;
  readonly opening: CardOpening;
  readonly openThread: (rootEventId: EventId, root: MessageLine) => void;
}

/** The room's threads, hanging from the header. */
export function ThreadListCard({ core, roomId, opening, openThread }: ThreadListCardProps) {
  // Taking loadMore out leaves in list just the status that threadListLinesOf reads.
  const { loadMore, ...list } = useThreadList(core, roomId);
  const { loading, status, problem } = threadListLinesOf(list);
  useEscapeCloses(opening.close);
  return (
    <HeaderCard glyph="Spool" title={THREADS} width={WIDTH} opening={opening}>
      {loading && <StateLine kind="Loading" text={loading} />}
      {status && <StateLine kind="Status" text={status} />}
      {problem && <StateLine kind="Problem" text={problem} />}
      {list.threads.length > 0 && (
        <ScrollArea bar="Thin" className={styles.scroller}>
          <ul aria-label={THREADS} className={styles.list}>
            <GrowingRows rows={list.threads}>
              {(thread) => (
                <li key={thread.rootEventId}>
                  <ThreadRow
                    thread={thread}
                    onPick={() => {
                      // The card is told to close before the thread opens. The root message goes
                      // along, so that the thread's title can be shown without reading it from the
                      // core.
                      opening.close();
                      openThread(thread.rootEventId, thread.root);
                    }}
                  />
                </li>
              )}
            </GrowingRows>
          </ul>
        </ScrollArea>
      )}
      {list.more && (
        <div className={styles.foot}>
          <LoadMoreButton onClick={loadMore} inCard />
        </div>
      )}
    </HeaderCard>
  );
}
