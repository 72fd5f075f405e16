/*
 * Draws a plus button in a tooltip, with one label serving for both.
 */
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import styles from "./section-heading.module.css";

interface HeadingPlusProps {
  readonly label: string;
  readonly pointerOnly: boolean;
  /**
   * Called with no arguments: the click event is dropped on the way, so a handler with a parameter
   * of its own doesn't receive it by accident.
   */
  readonly onClick: () => void;
}

/** The button at a heading's end that adds to what stands under it. */
export function HeadingPlus({ label, pointerOnly, onClick }: HeadingPlusProps) {
  return (
    <Tooltip text={label} placement="Above">
      <IconButton
        label={label}
        icon="Plus"
        pointerOnly={pointerOnly}
        className={styles.plus}
        onClick={() => onClick()}
      />
    </Tooltip>
  );
}
