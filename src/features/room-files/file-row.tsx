/*
 * Draws one shared file as a list row with its document glyph, name and details, and two buttons
 * that download it or jump to its message. The row holds no state and hands the whole file back to
 * its callbacks.
 */
import { memo } from "react";
import { Button } from "../../common/controls/buttons/button.tsx";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { FileDocument } from "../../common/controls/files/file-document.tsx";
import type { RoomFile } from "../../shared/core-port/reading.ts";
import { fileDetailsOf, kindOf } from "./file-lines.ts";
import styles from "./file-row.module.css";

export interface FileRowProps {
  readonly file: RoomFile;
  /**
   * Both callbacks take the file, so one function can serve all rows. A closure made for each row
   * at each render would change the props and make memo useless.
   */
  readonly onDownload: (file: RoomFile) => void;
  readonly onJump: (file: RoomFile) => void;
}

/** A file other than a picture that was shared in the room. */
export const FileRow = memo(function FileRow({ file, onDownload, onJump }: FileRowProps) {
  const { media } = file;
  // Serves both the drawn document and the data-file attribute, so the two cannot disagree.
  const kind = kindOf(media);
  return (
    <li aria-label={media.filename} data-file={kind} className={styles.row}>
      <FileDocument kind={kind} className={styles.document} />
      <div className={styles.words}>
        <p className={styles.name}>{media.filename}</p>
        <p className={styles.details}>{fileDetailsOf(file)}</p>
      </div>
      <Tooltip text="Download" placement="Above">
        <IconButton label="Download" icon="DownloadSimple" onClick={() => onDownload(file)} />
      </Tooltip>
      <Button kind="Secondary" type="button" className={styles.jump} onClick={() => onJump(file)}>
        Jump
      </Button>
    </li>
  );
});
