/*
 * Lays out a file's picture beside its name and size. The kind comes ready from the caller, and
 * the name is a button that calls back to it.
 */
import { classNames } from "../../../common/controls/class-names.ts";
import { FileDocument } from "../../../common/controls/files/file-document.tsx";
import type { FileKind } from "../../../common/controls/files/file-kinds.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { readableSize } from "../../../common/controls/readable-size.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";
import styles from "./file-head.module.css";

interface FileHeadProps {
  /**
   * Just these two fields, so a caller without a whole MediaInfo can use the head too.
   */
  readonly media: Pick<MediaInfo, "filename" | "size">;
  readonly kind: FileKind;
  readonly onDownload: () => void;
  /** Of the document's picture. */
  readonly className?: string | undefined;
}

/** What a file is, its name and its size. A press on the name saves it. */
export function FileHead({ media: { filename, size }, kind, onDownload, className }: FileHeadProps) {
  // The size is compared with undefined, not tested for truth: a file of 0 bytes still gets its
  // size written, while an unknown size leaves the line's element empty.
  return (
    <div className={styles.head}>
      <FileDocument kind={kind} className={className} />
      <div className={styles.words}>
        <button
          type="button"
          title={filename}
          className={classNames(styles.name, ring.ring)}
          onClick={() => onDownload()}
        >
          {filename}
        </button>
        <div className={styles.size}>{size !== undefined && readableSize(size)}</div>
      </div>
    </div>
  );
}
