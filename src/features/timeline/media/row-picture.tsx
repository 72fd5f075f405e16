import { useMemo } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import type { GifPlay } from "../../../common/controls/messages/message-parts.ts";
import { useNearView, usePicture, usePictureLoad } from "../../../common/controls/pictures/use-picture.ts";
import { deviceSize, type PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import { GifFace } from "./gif-face.tsx";
import type { PictureSource } from "./picture-source.ts";
import styles from "./row-picture.module.css";

interface RowPictureProps {
  readonly itemId: ItemId;
  /** How large it is drawn; its owner gives it a box of that size. */
  readonly size: PictureSize;
  readonly pictures: PictureSource;
  readonly label: string;
  /** The whole picture within the box, or the box filled and the picture cut to it. */
  readonly fill: "Fit" | "Crop";
  /** Of a GIF: when it moves. */
  readonly gifPlay?: GifPlay | undefined;
  readonly className?: string | undefined;
}

/** A message's picture. Until it is there, and when it can't be had, its box is plain. */
export function RowPicture({ itemId, size, pictures, label, fill, gifPlay, className }: RowPictureProps) {
  const { width, height } = size;
  const picture = useMemo(() => {
    const asked = deviceSize({ width, height }, window.devicePixelRatio);
    return pictures(itemId, asked.width, asked.height);
  }, [pictures, itemId, width, height]);
  const [isNear, frame] = useNearView();
  const state = usePicture(picture, isNear);
  const loaded = state.kind === "Loaded" ? state : undefined;
  const { kind, ...events } = usePictureLoad(loaded?.objectUrl);
  return (
    <div
      ref={frame}
      role="img"
      aria-label={label}
      data-picture={state.kind === "Failed" ? "Failed" : kind}
      data-fill={fill}
      className={classNames(styles.frame, className)}
    >
      {loaded &&
        (gifPlay ? (
          <GifFace key={loaded.objectUrl} picture={loaded} play={gifPlay} hasLoaded={kind === "Loaded"} {...events} />
        ) : (
          <img src={loaded.objectUrl} alt="" draggable={false} {...events} />
        ))}
    </div>
  );
}
