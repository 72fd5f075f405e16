import card from "./dialog-card.module.css";
import { DialogHead } from "./dialog-head.tsx";
import { DialogOverlay } from "./dialog-overlay.tsx";

interface StandInDialogProps {
  readonly title: string;
  readonly onClose: () => void;
}

/** Stands where a dialogue is still to be built, so that what asks for it can be used and closed. */
export function StandInDialog({ title, onClose }: StandInDialogProps) {
  return (
    <DialogOverlay label={title} onClose={onClose} onBackdrop={onClose}>
      <div className={card.card}>
        <DialogHead title={title} onClose={onClose} />
        <p>This is not part of Talvero yet.</p>
      </div>
    </DialogOverlay>
  );
}
