import { type RefObject, useRef } from "react";
import { classNames } from "../class-names.ts";
import { TextField } from "../fields/text-field.tsx";
import { useCaretInsert } from "./caret-insert.ts";
import { EmojiButton } from "./emoji-button.tsx";
import styles from "./name-field.module.css";
import type { EmojiRequests } from "./use-emoji-picker.ts";

interface NameFieldProps {
  /** Bound to the label element that names the field. */
  readonly id: string;
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly readOnly: boolean;
  readonly core: EmojiRequests;
  /** "Channel" puts the channel's hash mark before the name. */
  readonly look?: "Plain" | "Channel" | undefined;
  readonly inputRef?: RefObject<HTMLInputElement | null> | undefined;
}

/** A field for the name of a room or space, with an emoji button in its end. */
export function NameField({ id, value, onChange, readOnly, core, look = "Plain", inputRef }: NameFieldProps) {
  const own = useRef<HTMLInputElement>(null);
  const field = inputRef ?? own;
  const insert = useCaretInsert(field, value, onChange);
  const isChannel = look === "Channel";
  return (
    <div className={styles.box}>
      <TextField
        ref={field}
        id={id}
        kind="Text"
        value={value}
        onChange={onChange}
        readOnly={readOnly}
        autoComplete="off"
        placeholder={isChannel ? "new-channel" : undefined}
        className={classNames(styles.field, isChannel && styles.channel)}
      />
      {isChannel && (
        <span aria-hidden="true" className={styles.hash}>
          #
        </span>
      )}
      <div className={styles.button}>
        <EmojiButton core={core} onPick={insert} disabled={readOnly} />
      </div>
    </div>
  );
}
