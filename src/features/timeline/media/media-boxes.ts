import { fitted, PICTURE_BOUND, type PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";

const STICKER_BOUND: PictureSize = { width: 160, height: 160 };

/** How large a message's picture, sticker or film is drawn. */
export function pictureBox(media: Pick<MediaInfo, "kind" | "width" | "height">): PictureSize {
  return fitted(media, media.kind === "Sticker" ? STICKER_BOUND : PICTURE_BOUND);
}
