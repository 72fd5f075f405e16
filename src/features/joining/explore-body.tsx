import { memo, useCallback } from "react";
import { PAGE_DISTANCE } from "../../common/controls/focus/scroll-metrics.ts";
import { followView } from "../../common/controls/follow-view.ts";
import { EmptyState } from "../../common/controls/notices/empty-state.tsx";
import { ProgressLine } from "../../common/controls/notices/progress-line.tsx";
import type { DirectoryRoom } from "../../shared/core-port/rooms.ts";
import styles from "./explore-body.module.css";
import { ExploreCard } from "./explore-card.tsx";
import { type ExplorePages, noneMatch } from "./explore-pages.ts";

interface ExploreBodyProps {
  readonly pages: ExplorePages;
  readonly onChoose: (room: DirectoryRoom) => void;
  readonly onTryAgain: () => void;
  /** The end of what is known comes near the view, or lies in it. */
  readonly onEnd: () => void;
}

/** The rooms found so far, and how the reading of more goes. */
export const ExploreBody = memo(function ExploreBody(props: ExploreBodyProps) {
  const { pages, onChoose, onTryAgain, onEnd } = props;
  const { rooms, reading, problem, next } = pages;
  const end = useCallback(
    (element: HTMLElement | null) => {
      if (!element) return;
      return followView(element, PAGE_DISTANCE, (isNear) => {
        if (isNear) onEnd();
      });
    },
    [onEnd],
  );
  return (
    <>
      {rooms.length > 0 && (
        <ul aria-label="Directory" className={styles.cards}>
          {rooms.map((room) => (
            <ExploreCard key={room.roomId} room={room} onChoose={onChoose} />
          ))}
        </ul>
      )}
      {/* Always there: words that come together with their region may not be read out. */}
      <div role="status">
        {problem !== undefined && (
          <EmptyState
            icon="Warning"
            text={problem}
            action={{ label: "Try again", run: onTryAgain }}
            className={styles.state}
          />
        )}
        {noneMatch(pages) && <EmptyState icon="Compass" text="No servers match." className={styles.state} />}
      </div>
      <ProgressLine text={reading && "Loading servers"} />
      {/* Another one for each page: a short one may leave the end where it was. */}
      {next !== undefined && <div key={next} ref={end} />}
    </>
  );
});
