/*
 * Asks the core for the limits of polls and then shows a form for one. The outer component waits
 * for the limits, and the inner one mounts with them and leaves the draft, its checks and the
 * posting to usePollDraft. Changes in the fields go to that hook, and what it returns decides the
 * count, the problem shown and whether Post can be pressed. The same onClose ends the waiting and
 * the open form.
 */
import { type FormEvent, useId, useRef } from "react";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { DialogHead } from "../../../common/controls/dialogs/dialog-head.tsx";
import { DialogOverlay } from "../../../common/controls/dialogs/dialog-overlay.tsx";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import { TickBox } from "../../../common/controls/marks/tick-box.tsx";
import { useCallingOff } from "../../../common/controls/menus/use-calling-off.ts";
import type { Core } from "../../../common/core/core.ts";
import type { PollLimits } from "../../../shared/core-port/composing.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import styles from "./create-poll-dialog.module.css";
import { PollAnswers } from "./poll-answers.tsx";
import { PollDurationField } from "./poll-duration-field.tsx";
import { usePollDraft, usePollLimits } from "./use-poll-draft.ts";

const TITLE = "Create a Poll";

interface CreatePollDialogProps {
  readonly core: Core;
  /** Where the poll is posted. */
  readonly timelineKey: TimelineKey;
  readonly onClose: () => void;
}

/** Lets the reader write a poll. It shows once the core has said what polls may be like. */
export function CreatePollDialog(props: CreatePollDialogProps) {
  const limits = usePollLimits(props.core);
  // On only while the limits are awaited. A reader who turns to something else meanwhile, such as
  // a click into the message field, calls the dialogue off instead of having it come up over their
  // typing.
  useCallingOff(!limits, props.onClose, undefined);
  // The form is a component of its own so that usePollDraft never runs without limits.
  return limits && <PollForm {...props} limits={limits} />;
}

function PollForm({ core, timelineKey, onClose, limits }: CreatePollDialogProps & { readonly limits: PollLimits }) {
  // The hook gets onClose because submitting does not close the form: a poll that could not be
  // posted keeps the dialogue open with its problem.
  const drafting = usePollDraft(core, timelineKey, limits, onClose);
  // While questionLength is undefined the count stays empty and unmarked. With a limit of 300, a
  // length of 300 is still within it and 301 is marked as over.
  const { draft, questionLength, canPost, problem } = drafting;
  // Where the focus goes when the dialogue opens, so that the reader can type at once.
  const question = useRef<HTMLInputElement>(null);
  // Ties the label to its field with an id that no other component on the page shares.
  const questionId = useId();
  // Reached by the Post button and by Enter in a text field. While Post is disabled, the browser
  // does not submit on Enter either.
  const submit = (event: FormEvent): void => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // React hands it on to a form from which the dialogue was opened.
    event.stopPropagation();
    drafting.post();
  };
  return (
    <DialogOverlay label={TITLE} initialFocus={question} onClose={onClose} onBackdrop={onClose}>
      <form noValidate onSubmit={submit} className={styles.card}>
        <DialogHead title={TITLE} onClose={onClose} />
        <label htmlFor={questionId} className={styles.label}>
          Question
        </label>
        <TextField
          ref={question}
          id={questionId}
          kind="Text"
          value={draft.question}
          placeholder="What question do you want to ask?"
          autoComplete="off"
          onChange={drafting.changeQuestion}
          className={styles.question}
        />
        <p
          data-over={questionLength !== undefined && questionLength > limits.maxQuestionLength}
          className={styles.count}
        >
          {questionLength !== undefined && `${questionLength} / ${limits.maxQuestionLength}`}
        </p>
        <PollAnswers core={core} drafting={drafting} />
        <PollDurationField duration={draft.duration} onChoose={drafting.chooseDuration} />
        {problem !== undefined && (
          <p role="alert" className={styles.problem}>
            {problem}
          </p>
        )}
        <div className={styles.foot}>
          <label className={styles.several}>
            <input
              type="checkbox"
              checked={draft.allowsMultiple}
              onChange={drafting.changeAllowsMultiple}
              className={styles.tick}
            />
            <TickBox kind={draft.allowsMultiple ? "Checked" : "Unchecked"} />
            Allow Multiple Answers
          </label>
          <Button kind="Primary" size="Large" type="submit" disabled={!canPost}>
            Post
          </Button>
        </div>
      </form>
    </DialogOverlay>
  );
}
