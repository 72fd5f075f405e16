/*
 * Draws the browser step of an identity reset from its props alone: it holds no state and calls
 * nothing in the core, so the caller decides when it appears, what it reports and when it goes.
 */
import { FieldDialog } from "../../common/controls/dialogs/field-dialog.tsx";

interface ResetBrowserDialogProps {
  readonly waiting: boolean;
  readonly problem: string | undefined;
  readonly onOpenAgain: () => void;
  /**
   * Serves the Cancel button and the closing of the dialogue alike.
   */
  readonly onCancel: () => void;
}

/** Stands while the reader approves an identity reset on their account page. */
export function ResetBrowserDialog({ waiting, problem, onOpenAgain, onCancel }: ResetBrowserDialogProps) {
  return (
    <FieldDialog
      title="Approve the reset in your browser"
      text="Your account page is open in the browser. Choose Start reset and then Finish reset there, then come back."
      width="Regular"
      shape="Form"
      status={waiting ? "Waiting for your approval..." : undefined}
      problem={problem}
      secondary={{ label: "Cancel", kind: "Secondary", onClick: onCancel }}
      primary={{ label: "Open the page again", kind: "Primary", onClick: onOpenAgain }}
      onClose={onCancel}
    />
  );
}
