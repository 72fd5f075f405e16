import { type KeyboardEvent, type MouseEvent, useLayoutEffect, useRef } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import type { CompletionSource } from "../../../common/controls/editor/completion-source.ts";
import { MessageField } from "../../../common/controls/editor/message-field.tsx";
import type { RichTextEditorHandle } from "../../../common/controls/editor/rich-text-editor.tsx";
import { useFieldForm } from "../../../common/controls/editor/use-field-form.ts";
import { EmojiButton } from "../../../common/controls/emoji/emoji-button.tsx";
import type { EmojiRequests } from "../../../common/controls/emoji/use-emoji-picker.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import type { Core } from "../../../common/core/core.ts";
import { EDITED_SINCE, type EditingState } from "../../../common/core/timeline/edit-store.ts";
import { EDIT_BOX_ATTRIBUTE } from "../list/row-geometry.ts";
import { UNREADABLE_WORDS } from "../unreadable-words.ts";
import styles from "./edit-box.module.css";

export type EditBoxCore = EmojiRequests & Pick<Core, "settingFlag">;

interface EditBoxProps {
  readonly edit: Pick<EditingState, "text" | "opened" | "saveFailed" | "failure" | "takesFocus">;
  readonly core: EditBoxCore;
  readonly complete: CompletionSource;
  readonly onSave: (markdown: string) => void;
  readonly onCancel: () => void;
  /** Takes the text of a box that goes, whatever the reason. */
  readonly onGone: (opened: number, markdown: string) => void;
}

/** What the reader can do about a failure, by its kind. */
const REMEDIES: Readonly<Record<string, string>> = {
  TooLong: "Make it shorter.",
  NeedsText: "The command needs a text after it.",
  DoesMore: "This command only works in a message of its own.",
  ...UNREADABLE_WORDS,
};

/** The box in which the reader edits a message, in the place of its text. */
export function EditBox({ edit, core, complete, onSave, onCancel, onGone }: EditBoxProps) {
  const { text, opened, saveFailed, failure = "", takesFocus } = edit;
  const form = useFieldForm(core);
  const editor = useRef<RichTextEditorHandle>(null);
  const typed = useRef(text);

  useLayoutEffect(() => {
    typed.current = text;
    editor.current?.putMarkdown(text);
  }, [text]);
  // Opened anew over what was typed, the box goes on with that.
  useLayoutEffect(() => {
    if (takesFocus) editor.current?.focusInPlace();
    return () => onGone(opened, typed.current);
  }, [opened, takesFocus, onGone]);

  const pressed = (event: MouseEvent): void => {
    if (event.target === event.currentTarget) editor.current?.takePress(event);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are the editor's, on their way up.
    <div className={styles.edit} onKeyDown={(event) => escapeLeaves(event, onCancel)} {...{ [EDIT_BOX_ATTRIBUTE]: "" }}>
      <div className={styles.box}>
        <MessageField
          ref={editor}
          label="Edit message"
          placeholder=""
          form={form}
          complete={complete}
          onChange={(markdown) => {
            typed.current = markdown;
          }}
          onSubmit={onSave}
          className={styles.field}
        />
        {/* biome-ignore lint/a11y/noStaticElementInteractions: it takes the presses that miss the button. */}
        <div className={styles.emoji} onMouseDown={pressed}>
          <EmojiButton core={core} onPick={(emoji) => editor.current?.insertText(emoji)} />
        </div>
      </div>
      <p className={styles.hint}>
        escape to <HintLink words="cancel" onClick={onCancel} /> • enter to{" "}
        <HintLink words="save" onClick={() => editor.current?.submit()} />
      </p>
      {saveFailed && (
        <p role="alert" className={styles.problem}>
          {failure === EDITED_SINCE
            ? "You edited this on another device meanwhile, as shown above. Saving replaces that."
            : `The edit could not be saved. ${REMEDIES[failure] ?? ""}`}
        </p>
      )}
    </div>
  );
}

function HintLink({ words, onClick }: { readonly words: string; readonly onClick: () => void }) {
  return (
    <button type="button" className={classNames(styles.link, ring.ring)} onClick={() => onClick()}>
      {words}
    </button>
  );
}

/** Escape in the text leaves the edit, unless the editor had a use for it or a word is still being composed. */
function escapeLeaves(event: KeyboardEvent, leave: () => void): void {
  const { key, target, currentTarget, nativeEvent } = event;
  if (key !== "Escape" || event.defaultPrevented || nativeEvent.isComposing) return;
  if (!(target instanceof HTMLElement && currentTarget.contains(target) && target.isContentEditable)) return;
  event.preventDefault();
  event.stopPropagation();
  leave();
}
