import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./file-document.module.css";
import { type FileKind, fileGlyphOf } from "./file-kinds.ts";

interface FileDocumentProps {
  readonly kind: FileKind;
  readonly className?: string | undefined;
}

/** A document with the sign of its kind, in the three tones of the theme. */
export function FileDocument({ kind, className }: FileDocumentProps) {
  return <Glyph name={fileGlyphOf(kind)} className={classNames(styles.document, className)} />;
}
