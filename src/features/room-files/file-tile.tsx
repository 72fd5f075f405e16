import { memo } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { useNearView, usePicture, usePictureLoad } from "../../common/controls/pictures/use-picture.ts";
import type { FilePictures } from "./file-pictures.ts";
import type { FileRowProps } from "./file-row.tsx";
import styles from "./file-tile.module.css";

/** In pixels; the style sheet has the same. */
const TILE_SIZE = 88;

interface FileTileProps extends FileRowProps {
  readonly pictures: FilePictures;
}

/** A picture that was shared in the room. */
export const FileTile = memo(function FileTile({ file, pictures, onDownload, onJump }: FileTileProps) {
  const { eventId, media } = file;
  const side = Math.round(TILE_SIZE * window.devicePixelRatio);
  const [isNear, frame] = useNearView();
  const state = usePicture(pictures.picture(eventId, side, side), isNear);
  const url = state.kind === "Loaded" ? state.objectUrl : undefined;
  const { kind, ...events } = usePictureLoad(url);
  return (
    <li ref={frame} className={styles.tile}>
      <Tooltip text={media.filename} placement="Above">
        <div
          role="img"
          aria-label={media.filename}
          data-picture={state.kind === "Failed" ? "Failed" : kind}
          className={styles.frame}
        >
          {url !== undefined && <img src={url} alt="" draggable={false} {...events} />}
        </div>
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
