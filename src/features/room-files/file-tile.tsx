/*
 * Draws one shared picture as a square tile with actions for downloading it and jumping to its
 * message. The picture comes from the store that the panel's pictures keep for this event and
 * size. The button that covers the tile is hidden from assistive technology and from the tab
 * order, because the labelled Jump button does the same.
 */
import { memo } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { FramedPicture } from "../../common/controls/pictures/framed-picture.tsx";
import type { FilePictures } from "./file-pictures.ts";
import type { FileRowProps } from "./file-row.tsx";
import styles from "./file-tile.module.css";

/** In pixels; the style sheet has the same. */
const TILE_SIZE = 88;

interface FileTileProps extends FileRowProps {
  readonly pictures: FilePictures;
}

/** A picture that was shared in the room. A press on it leads to its message. */
export const FileTile = memo(function FileTile({ file, pictures, onDownload, onJump }: FileTileProps) {
  const { eventId, media } = file;
  // The side is asked for in device pixels: at a ratio of 1.5, 88 becomes 132. It is rounded to a
  // whole number because it enters the picture's key, and a changed ratio therefore leads to
  // another store.
  const side = Math.round(TILE_SIZE * window.devicePixelRatio);
  return (
    <li className={styles.tile}>
      <FramedPicture
        picture={pictures.picture(eventId, side, side)}
        label={media.filename}
        fill="Crop"
        className={styles.frame}
      />
      <Tooltip text={media.filename} placement="Above">
        <button type="button" aria-hidden="true" tabIndex={-1} onClick={() => onJump(file)} className={styles.cover} />
      </Tooltip>
      <div className={styles.actions}>
        <Tooltip text="Download" placement="Above">
          <IconButton
            label="Download"
            icon="DownloadSimple"
            className={styles.action}
            onClick={() => onDownload(file)}
          />
        </Tooltip>
        <Tooltip text="Jump" placement="Above">
          <IconButton label="Jump" icon="ArrowBendUpRight" className={styles.action} onClick={() => onJump(file)} />
        </Tooltip>
      </div>
    </li>
  );
});
