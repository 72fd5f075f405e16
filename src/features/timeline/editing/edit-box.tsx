import { type KeyboardEvent, useLayoutEffect, useRef } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import type { CompletionSource } from "../../../common/controls/editor/completion-source.ts";
import { RichTextEditor, type RichTextEditorHandle } from "../../../common/controls/editor/rich-text-editor.tsx";
import type { FieldForm } from "../../../common/controls/editor/use-field-editor.ts";
import { EmojiButton } from "../../../common/controls/emoji/emoji-button.tsx";
import type { EmojiRequests } from "../../../common/controls/emoji/use-emoji-picker.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import type { AvatarPictures } from "../../../common/controls/people/avatar-content.ts";
import { EDIT_BOX_ATTRIBUTE } from "../list/row-geometry.ts";
import styles from "./edit-box.module.css";

interface EditBoxProps {
  /** The markdown that the box opens with. */
  readonly text: string;
  /** Another number for every opening. */
  readonly opened: number;
  readonly saveFailed: boolean;
  readonly core: EmojiRequests;
  readonly form: FieldForm;
  readonly avatars: AvatarPictures;
  readonly complete: CompletionSource;
  readonly onSave: (markdown: string) => void;
  readonly onCancel: () => void;
}

/** The box in which the reader edits a message, in the place of its text. */
export function EditBox({ text, opened, saveFailed, core, form, avatars, complete, onSave, onCancel }: EditBoxProps) {
  const editor = useRef<RichTextEditorHandle>(null);

  useLayoutEffect(() => {
    editor.current?.putMarkdown(text);
    editor.current?.focusInPlace();
  }, [opened, text]);

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys are the editor's, on their way up.
    <div className={styles.edit} onKeyDown={(event) => escapeLeaves(event, onCancel)} {...{ [EDIT_BOX_ATTRIBUTE]: "" }}>
      <div className={styles.box}>
        <div className={styles.field}>
          <RichTextEditor
            ref={editor}
            label="Edit message"
            placeholder=""
            form={form}
            avatars={avatars}
            complete={complete}
            onChange={() => {}}
            onSubmit={onSave}
          />
        </div>
        <div className={styles.emoji}>
          <EmojiButton core={core} look="Plain" onPick={(emoji) => editor.current?.insertText(emoji)} />
        </div>
      </div>
      <p className={styles.hint}>
        escape to <HintLink words="cancel" onClick={onCancel} /> • enter to{" "}
        <HintLink words="save" onClick={() => editor.current?.submit()} />
      </p>
      {saveFailed && (
        <p role="alert" className={styles.problem}>
          The edit could not be saved.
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
