/*
 * Shows a dialogue with one tile that opens the system's choice of files. The tile's click is
 * passed on to a hidden file field, whose picked file goes straight to `onPick`. The head, the
 * overlay and the backdrop share one `onClose`.
 */
import { useRef } from "react";
import { classNames } from "../class-names.ts";
import { DialogHead } from "../dialogs/dialog-head.tsx";
import { DialogOverlay } from "../dialogs/dialog-overlay.tsx";
import ring from "../focus/focus-ring.module.css";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./change-picture-dialog.module.css";
import { PictureFileField } from "./picture-file-field.tsx";

interface ChangePictureDialogProps {
  readonly title: string;
  /** Takes the picked file. The dialogue stays until its site closes it. */
  readonly onPick: (file: File) => void;
  readonly onClose: () => void;
}

/** Offers the ways to another picture. */
export function ChangePictureDialog({ title, onPick, onClose }: ChangePictureDialogProps) {
  // Links the tile to the field, which is hidden and so can't be clicked by the reader.
  const field = useRef<HTMLInputElement>(null);
  return (
    <DialogOverlay label={title} onClose={onClose} onBackdrop={onClose}>
      <div className={styles.card}>
        <DialogHead title={title} onClose={onClose} />
        <button type="button" className={classNames(styles.tile, ring.ring)} onClick={() => field.current?.click()}>
          <Glyph name="ImageSquarePlus" className={styles.glyph} />
          Upload Image
        </button>
        <PictureFileField ref={field} onPick={onPick} />
      </div>
    </DialogOverlay>
  );
}
