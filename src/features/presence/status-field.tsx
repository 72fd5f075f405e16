/*
 * Draws the emoji button, the text input and a button that empties both. It keeps no state: what
 * it shows comes from the draft, and each change goes back there, so the dialogue's preview and
 * limits follow at once.
 */
import type { RefObject } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { EmojiButton } from "../../common/controls/emoji/emoji-button.tsx";
import { TextField } from "../../common/controls/fields/text-field.tsx";
import { ASK } from "../../common/controls/people/status-bubble.tsx";
import type { Core } from "../../common/core/core.ts";
import styles from "./set-status-dialog.module.css";
import type { StatusDraft } from "./use-status-draft.ts";

interface StatusFieldProps {
  /** Bound to the label element that names the field. */
  readonly id: string;
  readonly core: Core;
  readonly draft: StatusDraft;
  /**
   * Made by the dialogue, which also gives it the first focus.
   */
  readonly field: RefObject<HTMLInputElement | null>;
}

/** Takes a status: an emoji and a line of words. */
export function StatusField({ id, core, draft, field }: StatusFieldProps) {
  const { emoji, text } = draft.typed;
  const clear = (): void => {
    // Emoji and text are emptied together, so the condition for the button below turns false and
    // the focused button leaves the page.
    draft.clear();
    // The button goes with what it cleared.
    field.current?.focus();
  };
  // An empty emoji is passed on as undefined, meaning none is chosen. The Clear button looks at
  // the untrimmed values, so it is offered for blanks too.
  return (
    <div className={styles.box}>
      <div className={styles.emoji}>
        <EmojiButton core={core} chosen={emoji || undefined} onPick={draft.pickEmoji} />
      </div>
      <TextField
        ref={field}
        id={id}
        kind="Text"
        value={text}
        placeholder={ASK}
        autoComplete="off"
        disabled={draft.saving}
        onChange={draft.changeText}
        className={styles.field}
      />
      {(emoji !== "" || text !== "") && (
        <Tooltip text="Clear" placement="Above">
          <IconButton label="Clear" icon="XCircle" onClick={clear} className={styles.clear} />
        </Tooltip>
      )}
    </div>
  );
}
