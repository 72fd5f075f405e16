/*
 * Draws a link's card with its picture, which can give way to an inline player. The host's picture
 * yields an object URL, and the image element then has to load that URL itself. The frame is told
 * to show only when that load ends or either stage fails, so the image must be handed to it
 * beforehand.
 */
import { type SyntheticEvent, useState } from "react";
import { usePicture, usePictureLoad } from "../../../common/controls/pictures/use-picture.ts";
import { fitted, PICTURE_BOUND, type PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { LinkPreview } from "../../../shared/core-port/reading.ts";
import { CardFrame } from "./card-frame.tsx";
import styles from "./link-card.module.css";
import { LinkPill } from "./link-pill.tsx";
import { LinkPlayerFrame, playerFrameAddress } from "./link-player.tsx";
import type { LinksHost } from "./links-host.ts";

/**
 * What the host is asked for; the drawn box is narrower, bounded by DRAWN.
 */
const ASKED: PictureSize = { width: 800, height: 600 };
/** As wide as the card's body. */
const DRAWN: PictureSize = { ...PICTURE_BOUND, width: 399 };

interface PicturedCardProps {
  readonly itemId: ItemId;
  readonly preview: LinkPreview;
  readonly host: LinksHost;
  readonly onRemove: ((isShiftHeld: boolean) => void) | undefined;
}

/** A card with the page's picture. It shows once that has come, or failed to. */
export function PicturedCard({ itemId, preview, host, onRemove }: PicturedCardProps) {
  const { url, player, isVideo, title, siteName } = preview;
  const picture = usePicture(host.pictureOf(itemId, url, ASKED));
  const src = picture.kind === "Loaded" ? picture.objectUrl : undefined;
  const { kind, onLoad, onError } = usePictureLoad(src);
  const [natural, setNatural] = useState<PictureSize>();
  const [isPlaying, setPlaying] = useState(false);
  // Fetching the picture and decoding it can each fail. Either way the card is shown without the
  // picture block, rather than staying hidden.
  const hasFailed = picture.kind === "Failed" || kind === "Failed";
  // Without a usable address the pill's play action opens the page instead of starting a player.
  const frameAddress = player && playerFrameAddress(player.url);
  // Undefined until the image has loaded, so the box has no inline size before that, and the
  // player, which needs one, cannot start.
  const size = natural && fitted(natural, DRAWN);
  const openPage = (): void => host.open(url);

  const loaded = ({ currentTarget }: SyntheticEvent<HTMLImageElement>): void => {
    setNatural({ width: currentTarget.naturalWidth, height: currentTarget.naturalHeight });
    onLoad();
  };

  return (
    <CardFrame preview={preview} isShown={hasFailed || kind === "Loaded"} onOpen={host.open} onRemove={onRemove}>
      {src && !hasFailed && (
        <div
          className={styles.picture}
          style={size && { width: size.width, aspectRatio: `${size.width} / ${size.height}` }}
        >
          {isPlaying && frameAddress && size ? (
            <LinkPlayerFrame address={frameAddress} size={size} title={title ?? siteName ?? "Video"} />
          ) : (
            <>
              <img src={src} alt="" draggable={false} onLoad={loaded} onError={onError} />
              {isVideo && <LinkPill onPlay={frameAddress ? () => setPlaying(true) : openPage} onOpen={openPage} />}
            </>
          )}
        </div>
      )}
    </CardFrame>
  );
}
