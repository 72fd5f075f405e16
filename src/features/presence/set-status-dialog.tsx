/*
 * Draws the form in which the reader writes a custom status, with a live preview above it. One
 * draft from useStatusDraft holds the typed status, the chosen end and the state of the save, and
 * the preview, the field and the foot all read from it. Submitting hands over to the draft, which
 * closes the dialogue once the core has taken the status. A failure leaves the form standing with
 * its words and shows the problem as an alert.
 */
import { type FormEvent, useId, useRef } from "react";
import { Button } from "../../common/controls/buttons/button.tsx";
import { DialogHead } from "../../common/controls/dialogs/dialog-head.tsx";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import { useFocusBack } from "../../common/controls/focus/use-focus-back.ts";
import type { PresenceHost } from "../../common/controls/people/profile-host.ts";
import { ClearAfterButton } from "./clear-after-button.tsx";
import { OwnCardTop } from "./own-card-top.tsx";
import styles from "./set-status-dialog.module.css";
import { StatusField } from "./status-field.tsx";
import { savedStatusOf } from "./status-limits.ts";
import { useStatusDraft } from "./use-status-draft.ts";

interface SetStatusDialogProps {
  readonly host: PresenceHost;
  readonly onClose: () => void;
}

/** Lets the reader say in their own words what they do, and for how long. */
export function SetStatusDialog({ host, onClose }: SetStatusDialogProps) {
  const { core, clock } = host;
  // The draft is given onClose because closing waits for the core's answer, not for the press of
  // Save.
  const draft = useStatusDraft(host, onClose);
  const field = useRef<HTMLInputElement>(null);
  const fieldId = useId();
  const { limits, saving, problem } = draft;
  // The input and both buttons in the foot are disabled during a save, so whichever had the focus
  // can't hold it meanwhile.
  useFocusBack(saving);
  const submit = (event: FormEvent): void => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    draft.save();
  };
  // The preview goes through savedStatusOf, as the save does: "  away " is previewed as "away",
  // and blanks alone as no status.
  return (
    <DialogOverlay label="Set your status" initialFocus={field} onClose={onClose} onBackdrop={onClose}>
      <form noValidate onSubmit={submit} className={styles.card}>
        <DialogHead title="Set your status" onClose={onClose} />
        <div className={styles.preview}>
          <OwnCardTop host={host} place={{ kind: "Preview", custom: savedStatusOf(draft.typed) }} />
        </div>
        <label htmlFor={fieldId} className={styles.label}>
          Status
        </label>
        <StatusField id={fieldId} core={core} draft={draft} field={field} />
        <div role="status" className={styles.notes}>
          {limits.count !== undefined && <p className={styles.over}>{limits.count}</p>}
          {limits.emojiTooLong && <p className={styles.over}>This emoji is too long for a status. Choose another.</p>}
          {saving && <p>Saving your status...</p>}
        </div>
        {problem !== undefined && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
        <div className={styles.foot}>
          <ClearAfterButton
            choice={draft.clearAfter}
            onChoose={draft.chooseClearAfter}
            clock={clock}
            disabled={saving}
          />
          <Button kind="Primary" size="Large" type="submit" disabled={!draft.canSave}>
            Save
          </Button>
        </div>
      </form>
    </DialogOverlay>
  );
}
