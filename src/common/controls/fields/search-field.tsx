import type { KeyboardEventHandler, Ref } from "react";
import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./search-field.module.css";
import { TextField } from "./text-field.tsx";

interface SearchFieldProps {
  readonly value: string;
  readonly onChange: (text: string) => void;
  readonly placeholder?: string | undefined;
  readonly label: string;
  readonly className?: string | undefined;
  /** In a page's header the field is as high as the header's buttons, and the magnifier stands at its end. */
  readonly placement?: "Page" | "Navigation" | "Header" | undefined;
  readonly ref?: Ref<HTMLInputElement> | undefined;
  readonly onKeyDown?: KeyboardEventHandler<HTMLInputElement> | undefined;
}

const GLYPH_CLASSES = { Page: styles.onPage, Navigation: styles.inNavigation, Header: styles.inHeader };

/** A text field with a magnifier in it. What Escape does in it is its owner's. */
export function SearchField({ className, placement = "Page", ...field }: SearchFieldProps) {
  return (
    <div className={className}>
      <div className={styles.box}>
        <TextField
          {...field}
          kind="Text"
          autoComplete="off"
          className={placement === "Header" ? styles.low : styles.field}
        />
        <Glyph name="MagnifyingGlassRegular" className={classNames(styles.glyph, GLYPH_CLASSES[placement])} />
      </div>
    </div>
  );
}
