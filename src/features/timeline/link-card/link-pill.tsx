/*
 * Lays two labelled icon buttons, one to play and one to open the page in the browser, over a
 * video's picture. It decides nothing itself: where playing leads is up to the caller, whose
 * handlers are called without the click event.
 */
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import styles from "./link-card.module.css";

interface LinkPillProps {
  readonly onPlay: () => void;
  readonly onOpen: () => void;
}

/** Stands on the picture of a video page. */
export function LinkPill({ onPlay, onOpen }: LinkPillProps) {
  return (
    <div className={styles.pill}>
      <Tooltip text="Play" placement="Above">
        <IconButton label="Play" icon="Play" className={styles.pillButton} onClick={() => onPlay()} />
      </Tooltip>
      <Tooltip text="Open in Browser" placement="Above">
        <IconButton
          label="Open in Browser"
          icon="ArrowSquareOut"
          className={styles.pillButton}
          onClick={() => onOpen()}
        />
      </Tooltip>
    </div>
  );
}
