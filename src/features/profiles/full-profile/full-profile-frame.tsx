import type { ReactNode } from "react";
import { SecondaryIconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import { DialogOverlay } from "../../../common/controls/dialogs/dialog-overlay.tsx";
import { quietCard } from "../../../common/controls/dialogs/quiet-card.ts";
import styles from "./full-profile-frame.module.css";

const LABEL = "Full profile";

interface FullProfileFrameProps {
  readonly children: ReactNode;
  /** Runs on Escape, on a press beside the profile and on the close button. */
  readonly onClose: () => void;
  readonly className?: string | undefined;
}

/** The dialogue round a full profile, with its parts side by side. */
export function FullProfileFrame({ children, onClose, className }: FullProfileFrameProps) {
  return (
    <DialogOverlay label={LABEL} onClose={onClose} onBackdrop={onClose}>
      <div {...quietCard(LABEL)} className={classNames(styles.frame, className)}>
        {children}
        <Tooltip text="Close (Escape)" placement="Above">
          <SecondaryIconButton label="Close (Escape)" icon="X" onClick={() => onClose()} className={styles.close} />
        </Tooltip>
      </div>
    </DialogOverlay>
  );
}
