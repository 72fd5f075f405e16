import { useMemo } from "react";
import type { GifPlay } from "../../../common/controls/messages/message-parts.ts";
import { FramedPicture } from "../../../common/controls/pictures/framed-picture.tsx";
import type { PictureSource } from "../../../common/controls/pictures/picture-source.ts";
import { deviceSize, type PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import { GifFace } from "./gif-face.tsx";

interface RowPictureProps {
  readonly itemId: ItemId;
  /** How large the whole picture is drawn, what its owner's box cuts away included. */
  readonly size: PictureSize;
  readonly pictures: PictureSource;
  readonly label: string;
  /** The whole picture within the box, or the box filled and the picture cut to it. */
  readonly fill: "Fit" | "Crop";
  /** A film's button stands on it. */
  readonly isBackground?: boolean | undefined;
  /** Of a GIF: when it moves. */
  readonly gifPlay?: GifPlay | undefined;
  readonly className?: string | undefined;
}

/** A message's picture, in the size in which it is drawn. */
export function RowPicture({ itemId, size, pictures, label, fill, isBackground, gifPlay, className }: RowPictureProps) {
  const { width, height } = size;
  const picture = useMemo(() => {
    const asked = deviceSize({ width, height }, window.devicePixelRatio);
    return pictures(itemId, asked.width, asked.height);
  }, [pictures, itemId, width, height]);
  return (
    <FramedPicture picture={picture} label={label} fill={fill} isBackground={isBackground} className={className}>
      {gifPlay &&
        ((loaded, { kind, ...events }) => (
          <GifFace key={loaded.objectUrl} picture={loaded} play={gifPlay} hasLoaded={kind === "Loaded"} {...events} />
        ))}
    </FramedPicture>
  );
}
