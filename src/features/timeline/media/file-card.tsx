/*
 * Draws a message's file as a group named after it, with one download callback shared by the name
 * in the head and the button in the corner.
 */
import { fileKindOf } from "../../../common/controls/files/file-kinds.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";
import { AttachmentActions } from "./attachment-actions.tsx";
import styles from "./file-card.module.css";
import { FileHead } from "./file-head.tsx";

interface FileCardProps {
  readonly media: MediaInfo;
  readonly onDownload: () => void;
}

/** A message's file. */
export function FileCard({ media, onDownload }: FileCardProps) {
  const { filename, mimetype } = media;
  // Worked out once here because two places need it: the data-file attribute on the group and the
  // picture in the head.
  const kind = fileKindOf(filename, mimetype);
  return (
    <div role="group" aria-label={filename} data-file={kind} className={styles.attachment}>
      <div className={styles.card}>
        <FileHead media={media} kind={kind} onDownload={onDownload} className={styles.document} />
      </div>
      <AttachmentActions className={styles.actions} onDownload={onDownload} />
    </div>
  );
}
