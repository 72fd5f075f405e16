/*
 * Swaps a heading that shows the name for a text field and back again. Typing goes straight into
 * the editor's draft, so leaving the field neither saves nor discards anything. Enter and Escape
 * hand the focus back to the heading, whereas a blur leaves it where the reader has gone.
 */
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { flushSync } from "react-dom";
import { Tooltip } from "../../../common/controls/cards/tooltip.tsx";
import { classNames } from "../../../common/controls/class-names.ts";
import { TextField } from "../../../common/controls/fields/text-field.tsx";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { Glyph } from "../../../common/controls/glyphs/glyph.tsx";
import styles from "./name-in-place.module.css";
import type { ProfileEditor } from "./use-profile-editor.ts";

/** Stands where the homeserver lets the reader change neither. */
export const FORBIDDEN_HINT = "Your server does not allow this field.";

const EVERY_ROOM_NOTE =
  "Changing your name or picture updates your profile in every room you are in, which can take a while.";

interface NameInPlaceProps {
  readonly editor: ProfileEditor;
  readonly name: string;
}

/** The reader's name on their card: a press on it makes it a field. */
export function NameInPlace({ editor, name }: NameInPlaceProps) {
  const [isEditing, setEditing] = useState(false);
  const button = useRef<HTMLButtonElement>(null);
  const end = (): void => {
    // The button doesn't exist while the field is shown. `flushSync` renders it at once, so that
    // the ref is filled when the next line needs it; after an ordinary state update it would still
    // be null and the focus would be lost.
    flushSync(() => setEditing(false));
    button.current?.focus();
  };
  // A blur doesn't go through `end`, which would pull the focus back from whatever the reader
  // turned to.
  if (isEditing) return <NameEditing editor={editor} onEnd={end} onLeft={() => setEditing(false)} />;
  const heading = (
    <h2 className={styles.heading}>
      <button
        ref={button}
        type="button"
        disabled={!editor.canChangeName}
        aria-description="Edit Display Name"
        onClick={() => setEditing(true)}
        className={classNames(styles.name, ring.ring)}
      >
        <span className={styles.text}>{name}</span>
        {editor.canChangeName && <Glyph name="PencilSimple" className={styles.pencil} />}
      </button>
    </h2>
  );
  // Until the editor is ready the name is disabled without a reason given. The tooltip comes only
  // when it is known that the name can't be changed.
  if (!editor.ready || editor.canChangeName) return heading;
  return (
    <Tooltip text={FORBIDDEN_HINT} placement="Above">
      {heading}
    </Tooltip>
  );
}

interface NameEditingProps {
  readonly editor: ProfileEditor;
  /** Runs on Enter and Escape. */
  readonly onEnd: () => void;
  /** Runs when the reader has gone on to something else. */
  readonly onLeft: () => void;
}

function NameEditing({ editor, onEnd, onLeft }: NameEditingProps) {
  // An empty `draft.name` counts as typed: the `??` below falls back to the saved name only when
  // there is no draft, so a reader can clear the field without the old name jumping back.
  const { draft, face, target, setName } = editor;
  const field = useRef<HTMLInputElement>(null);
  // Runs once, when the field appears. With the whole name selected, the first key replaces it.
  useEffect(() => {
    field.current?.focus();
    field.current?.select();
  }, []);
  const keyPressed = (event: KeyboardEvent): void => {
    // While text is being composed, these keys belong to the input method and must not end the
    // editing.
    if ((event.key !== "Enter" && event.key !== "Escape") || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // The dialogue would take Escape for its own end.
    event.stopPropagation();
    // Escape does the same as Enter here and doesn't take back what was typed.
    onEnd();
  };
  return (
    <div className={styles.editing}>
      <TextField
        ref={field}
        kind="Text"
        label="Display Name"
        autoComplete="off"
        value={draft.name ?? face?.fieldName ?? ""}
        placeholder={face?.placeholder}
        onChange={setName}
        onKeyDown={keyPressed}
        onBlur={onLeft}
      />
      {target.kind === "Main" && <p className={styles.note}>{EVERY_ROOM_NOTE}</p>}
    </div>
  );
}
