import { classNames } from "../../../common/controls/class-names.ts";
import { FileDocument } from "../../../common/controls/files/file-document.tsx";
import { fileKindOf } from "../../../common/controls/files/file-kinds.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import { readableSize } from "../../../common/controls/readable-size.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";
import { AttachmentActions } from "./attachment-actions.tsx";
import styles from "./file-card.module.css";

interface FileCardProps {
  readonly media: MediaInfo;
  readonly onDownload: () => void;
}

/** A message's file: its kind, name and size. A press on the name saves it. */
export function FileCard({ media, onDownload }: FileCardProps) {
  const { filename, mimetype, size } = media;
  const kind = fileKindOf(filename, mimetype);
  return (
    <div role="group" aria-label={filename} data-file={kind} className={styles.attachment}>
      <div className={styles.card}>
        <FileDocument kind={kind} className={styles.document} />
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
      <AttachmentActions className={styles.actions} onDownload={onDownload} />
    </div>
  );
}
