import { fitted, PICTURE_BOUND, type PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import type { MediaInfo } from "../../../shared/core-port/messages.ts";

const STICKER_BOUND: PictureSize = { width: 160, height: 160 };

/** How large a message's picture is drawn; nothing for what is none. */
export function pictureBox(media: Pick<MediaInfo, "kind" | "width" | "height">): PictureSize | undefined {
  if (media.kind === "Image") return fitted(media, PICTURE_BOUND);
  return media.kind === "Sticker" ? fitted(media, STICKER_BOUND) : undefined;
}
