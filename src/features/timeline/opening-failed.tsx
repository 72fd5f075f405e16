/*
 * Tells the reader that a timeline didn't open and offers to try again. The words depend on what
 * was being opened, and trying again is left to the caller's onTryAgain.
 */
import { EmptyState } from "../../common/controls/notices/empty-state.tsx";
import { isConversation } from "../../common/controls/room-drawing.ts";
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { TimelineKind } from "../../shared/timeline-key.ts";
import styles from "./timeline.module.css";

interface OpeningFailedProps {
  readonly room: RoomSummary | undefined;
  readonly timeline: TimelineKind;
  readonly onTryAgain: () => void;
}

/** Stands in for a timeline that could not be opened. */
export function OpeningFailed({ room, timeline, onTryAgain }: OpeningFailedProps) {
  return (
    <EmptyState
      icon="ChatTeardropText"
      text={openingFailedText(room, timeline)}
      action={{ label: "Try again", run: onTryAgain }}
      role="alert"
      className={styles.failed}
    />
  );
}

/**
 * A thread is named as such whatever its room is. A room that isn't known counts as a channel,
 * because isConversation can't be asked about it.
 */
function openingFailedText(room: RoomSummary | undefined, timeline: TimelineKind): string {
  if (timeline === "Thread") return "This thread could not be opened.";
  return room && isConversation(room) ? "This conversation could not be opened." : "This channel could not be opened.";
}
