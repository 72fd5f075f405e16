/*
 * Renders the poll's answers as a numbered list of text fields, with a button below that appends
 * one more. It holds no copy of the draft: typing, adding and removing call `drafting`, and the
 * changed draft comes back through the props. Adding and removing both pass through `thenWrite`,
 * which renders the change at once and then moves the focus by position in the list.
 */
import { useId, useRef } from "react";
import { flushSync } from "react-dom";
import { Button } from "../../../common/controls/buttons/button.tsx";
import { IconButton } from "../../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { useCaretInsert } from "../../../common/controls/emoji/caret-insert.ts";
import { EmojiButton } from "../../../common/controls/emoji/emoji-button.tsx";
import type { EmojiRequests } from "../../../common/controls/emoji/use-emoji-picker.ts";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import dialog from "./create-poll-dialog.module.css";
import styles from "./poll-answers.module.css";
import type { PollDrafting } from "./use-poll-draft.ts";

/**
 * Serves as both the tooltip and the button's label, so that the two agree.
 */
const REMOVE = "Remove answer";

interface PollAnswersProps {
  readonly core: EmojiRequests;
  readonly drafting: PollDrafting;
}

/** The answers of a poll that is being written. */
export function PollAnswers({ core, drafting }: PollAnswersProps) {
  const { draft, canAdd, canRemove } = drafting;
  const headingId = useId();
  const list = useRef<HTMLUListElement>(null);
  /** Whoever adds or removes an answer writes on: in the new one, or in the one that has taken the place. */
  const thenWrite = (change: () => void, place: number): void => {
    // `flushSync` has React update the page before the next statement. Without it the query below
    // could still find the old inputs, and a new answer would have no field to focus yet.
    flushSync(change);
    // Takes the input at `place`, or the last one if the list has become shorter. Removing the
    // last of three answers passes place 2 and leaves two inputs, so the slice ends with index 1.
    // Removing the first passes 0, which is now the former second answer. Adding passes the old
    // length, the index of the new field. This counts on one input per answer.
    [...(list.current?.querySelectorAll("input") ?? [])]
      .slice(0, place + 1)
      .at(-1)
      ?.focus();
  };
  return (
    <>
      <h3 id={headingId} className={dialog.label}>
        Answers
      </h3>
      <ScrollArea bar="Thin" className={styles.scroller}>
        <ul ref={list} aria-labelledby={headingId} className={styles.answers}>
          {draft.answers.map(({ key, text }, place) => (
            <li key={key}>
              <PollAnswerField
                core={core}
                label={`Answer ${place + 1}`}
                text={text}
                onChange={(next) => drafting.changeAnswer(key, next)}
                canRemove={canRemove}
                onRemove={() => thenWrite(() => drafting.removeAnswer(key), place)}
              />
            </li>
          ))}
        </ul>
      </ScrollArea>
      <Button
        kind="Row"
        type="button"
        disabled={!canAdd}
        onClick={() => thenWrite(drafting.addAnswer, draft.answers.length)}
        className={styles.add}
      >
        <Glyph name="Plus" />
        Add another answer
      </Button>
    </>
  );
}

interface PollAnswerFieldProps {
  readonly core: EmojiRequests;
  readonly label: string;
  readonly text: string;
  readonly onChange: (text: string) => void;
  /**
   * Depends on the number of answers alone, so the fields of one list all get the same value.
   */
  readonly canRemove: boolean;
  readonly onRemove: () => void;
}

function PollAnswerField({ core, label, text, onChange, canRemove, onRemove }: PollAnswerFieldProps) {
  const field = useRef<HTMLInputElement>(null);
  // Gets the same `text` and `onChange` as the field, so a picked emoji goes into the draft the
  // way typing does.
  const insert = useCaretInsert(field, text, onChange);
  return (
    <div className={styles.box}>
      <TextField
        ref={field}
        kind="Text"
        label={label}
        value={text}
        placeholder="Type your answer"
        autoComplete="off"
        onChange={onChange}
        className={styles.field}
      />
      <div className={styles.emoji}>
        <EmojiButton core={core} look="Plain" onPick={insert} />
      </div>
      <Tooltip text={REMOVE} placement="Above">
        <IconButton label={REMOVE} icon="Trash" disabled={!canRemove} onClick={onRemove} className={styles.remove} />
      </Tooltip>
    </div>
  );
}
