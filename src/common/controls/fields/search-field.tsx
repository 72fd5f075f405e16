import type { KeyboardEventHandler } from "react";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./search-field.module.css";
import { TextField } from "./text-field.tsx";

interface SearchFieldProps {
  readonly id?: string | undefined;
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly placeholder?: string | undefined;
  readonly label: string;
  readonly className?: string | undefined;
  readonly placement?: "Page" | "Navigation" | undefined;
  readonly onKeyDown?: KeyboardEventHandler<HTMLInputElement> | undefined;
}

/** A text field with a magnifier in it. What Escape does in it is its owner's. */
export function SearchField({ className, placement = "Page", ...field }: SearchFieldProps) {
  return (
    <div className={className}>
      <div className={styles.box}>
        <TextField {...field} kind="Text" autoComplete="off" className={styles.field} />
        <Glyph name="MagnifyingGlassRegular" className={placement === "Page" ? styles.onPage : styles.inNavigation} />
      </div>
    </div>
  );
}
