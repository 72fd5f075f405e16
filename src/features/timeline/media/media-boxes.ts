import { fitted, PICTURE_BOUND, type PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";

const STICKER_BOUND: PictureSize = { width: 160, height: 160 };

/** A box is at most so many times as long as it is wide. */
const LONGEST = 8;

/**
 * How large a message's picture, sticker or film is drawn. Its sender may have told a wrong size: in the box of a hair's
 * width that some ask for, nobody would see it.
 */
export function pictureBox(media: Pick<MediaInfo, "kind" | "width" | "height">): PictureSize {
  const { width, height } = fitted(media, media.kind === "Sticker" ? STICKER_BOUND : PICTURE_BOUND);
  return {
    width: Math.max(width, Math.round(height / LONGEST)),
    height: Math.max(height, Math.round(width / LONGEST)),
  };
}
