import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { RowHost } from "../row/row-host.ts";
import { FileCard } from "./file-card.tsx";
import { isGif } from "./gif-behaviour.ts";
import { pictureBox } from "./media-boxes.ts";
import styles from "./message-media.module.css";
import { Mosaic } from "./mosaic.tsx";
import { RowPicture } from "./row-picture.tsx";

interface MessageMediaProps {
  readonly item: MessageItem;
  /** The rows that are drawn with this one, itself first. */
  readonly mosaic: readonly MessageItem[] | undefined;
  readonly host: Pick<RowHost, "acting" | "actions" | "parts" | "pictures">;
}

/** What a message carries beside its text. */
export function MessageMedia({ item, mosaic, host }: MessageMediaProps) {
  const { itemId, media } = item;
  const { actions, parts, pictures } = host;
  if (mosaic) return <Mosaic rows={mosaic} host={host} />;
  if (!media) return null;
  const size = parts.formsMosaics || media.kind === "Sticker" ? pictureBox(media) : undefined;
  if (!size) return <FileCard media={media} onDownload={() => actions.saveFile(itemId, media.filename)} />;
  return (
    <div className={styles.box} style={{ width: size.width, aspectRatio: `${size.width} / ${size.height}` }}>
      <RowPicture
        itemId={itemId}
        size={size}
        pictures={pictures}
        label={media.filename}
        fill="Fit"
        gifPlay={isGif(media) ? parts.gifPlay : undefined}
        className={media.kind === "Image" ? styles.picture : undefined}
      />
    </div>
  );
}
