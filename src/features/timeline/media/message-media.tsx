/*
 * Picks the control for what a message carries: a mosaic, a file card, a film, a voice message, a
 * sound, or a picture in a box of its own. The checks run from the top and the first that fits
 * returns, so their order matters. The host brings the pictures, players and actions, which are
 * handed on to the control that needs them.
 */
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { SoundCard } from "../players/sound-card.tsx";
import { VideoPlayer } from "../players/video-player.tsx";
import { VoicePill } from "../players/voice-pill.tsx";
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
  readonly isLit: boolean;
  readonly host: Pick<RowHost, "acting" | "actions" | "parts" | "pictures" | "players">;
}

/** What a message carries beside its text. */
export function MessageMedia({ item, mosaic, isLit, host }: MessageMediaProps) {
  const { itemId, media } = item;
  const { actions, parts, pictures, players } = host;
  // Comes before the look at the media, since Mosaic draws this row's own picture too, as the
  // first of its rows.
  if (mosaic) return <Mosaic rows={mosaic} host={host} isLit={isLit} />;
  if (!media) return null;
  const download = (): void => actions.saveFile(itemId, media.filename);
  // With formsMosaics off, pictures and films become file cards; stickers and sounds don't.
  const isUnwanted = !parts.formsMosaics && (media.kind === "Image" || media.kind === "Video");
  if (isUnwanted || media.kind === "File") return <FileCard media={media} onDownload={download} />;
  if (media.kind === "Video") {
    return (
      <VideoPlayer
        itemId={itemId}
        media={media}
        players={players}
        pictures={pictures}
        onDownload={download}
        fillScreen={actions.setFullScreen}
      />
    );
  }
  if (media.kind === "Audio") {
    return media.isVoice ? (
      <VoicePill itemId={itemId} media={media} players={players} />
    ) : (
      <SoundCard itemId={itemId} media={media} players={players} onDownload={download} />
    );
  }
  const size = pictureBox(media);
  // The box has its size before the picture comes, so the rows around it needn't move. The ratio
  // keeps a box of 400 by 200 at two to one if it is drawn narrower.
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
