/*
 * Shows the three version lines as one button, so that a press anywhere on them copies.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import type { VersionLines } from "../../../shared/bridge/payloads.ts";
import styles from "./version-footer.module.css";

interface VersionFooterProps {
  readonly lines: VersionLines | undefined;
  readonly onCopy: () => void;
}

/** What runs here, to be copied with the rest of the debug information. */
export function VersionFooter({ lines, onCopy }: VersionFooterProps) {
  // Nothing is drawn until the lines are there.
  if (!lines) return null;
  // The index can serve as the key because the three lines keep their number and order.
  return (
    <Tooltip text="Copy debug information" placement="Above">
      <Button type="button" kind="Row" onClick={onCopy} className={styles.footer}>
        {[lines.app, lines.core, lines.system].map((line, index) => (
          <span key={index} className={styles.line}>
            {line}
          </span>
        ))}
      </Button>
    </Tooltip>
  );
}
