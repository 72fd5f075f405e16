/*
 * Draws a yes-or-no question as a modal dialogue and reports the answer as one boolean. Cancel,
 * the close button in the head and Escape all give false; only the confirming button gives true.
 * Nothing in here takes the dialogue away: it stays until its owner, told through `onAnswer`,
 * stops drawing it.
 */
import { type ReactNode, useId, useRef } from "react";
import { DialogButtonColumns } from "../buttons/button.tsx";
import { classNames } from "../class-names.ts";
import { ScrollArea } from "../focus/scroll-area.tsx";
import styles from "./confirmation-dialog.module.css";
import { DialogHead } from "./dialog-head.tsx";
import { DialogOverlay } from "./dialog-overlay.tsx";
import { PROTIP_CAPITALS } from "./dialog-words.ts";

/** A sentence, whole or in parts; a line break in its words starts a new line. */
type DialogSentence = string | readonly { readonly text: string; readonly bold?: boolean | undefined }[];

/** A yes-or-no question that a view puts to the reader. */
export interface ConfirmationQuestion {
  readonly title: string;
  readonly text: DialogSentence;
  readonly tone?: "Body" | undefined;
  /** Shown under the sentence: the message that the question is about. */
  readonly preview?: ReactNode;
  readonly protip?: DialogSentence | undefined;
  readonly confirmLabel: string;
  /**
   * Changes only the look of the confirming button. That button has the first focus either way, so
   * Enter confirms a dangerous question too.
   */
  readonly danger: boolean;
}

interface ConfirmationDialogProps {
  readonly question: ConfirmationQuestion;
  readonly onAnswer: (answer: boolean) => void;
}

export function ConfirmationDialog({ question, onAnswer }: ConfirmationDialogProps) {
  const confirm = useRef<HTMLButtonElement>(null);
  const sentenceId = useId();
  const previewId = useId();
  // Not handed to the overlay as `onBackdrop`, so a press beside the card leaves the question
  // open.
  const decline = (): void => onAnswer(false);
  const { title, text, tone, preview, protip, confirmLabel, danger } = question;
  return (
    <DialogOverlay
      label={title}
      describedBy={preview ? `${sentenceId} ${previewId}` : sentenceId}
      initialFocus={confirm}
      onClose={decline}
    >
      <div className={styles.card}>
        <DialogHead title={title} onClose={decline} />
        <p id={sentenceId} className={classNames(styles.sentence, tone === "Body" && styles.body)}>
          <Sentence words={text} />
        </p>
        {preview && (
          <ScrollArea bar="Thin" className={styles.preview} contentClassName={styles.previewContent}>
            <div id={previewId}>{preview}</div>
          </ScrollArea>
        )}
        {protip && (
          <div className={styles.protip}>
            <strong className={styles.protipLabel}>{PROTIP_CAPITALS}</strong>
            <p className={styles.protipWords}>
              <Sentence words={protip} />
            </p>
          </div>
        )}
        <DialogButtonColumns
          first={{ label: "Cancel", kind: "Secondary", type: "button", onClick: decline }}
          second={{
            label: confirmLabel,
            kind: danger ? "Danger" : "Primary",
            type: "button",
            onClick: () => onAnswer(true),
          }}
          secondRef={confirm}
        />
      </div>
    </DialogOverlay>
  );
}

function Sentence({ words }: { readonly words: DialogSentence }): ReactNode {
  if (typeof words === "string") return words;
  // Parts are joined with nothing between them, so a space must be in their own text: "Leave " and
  // a bold "Desk" read as "Leave Desk". The index will do as a key, since the parts hold no state.
  return words.map(({ text, bold }, index) => (bold ? <strong key={index}>{text}</strong> : text));
}
