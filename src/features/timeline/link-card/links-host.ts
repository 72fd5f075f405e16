import type { Picture } from "../../../common/controls/pictures/use-picture.ts";
import type { Core } from "../../../common/core/core.ts";
import type { PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";

/** What the link cards of one timeline need. */
export interface LinksHost {
  readonly core: Pick<Core, "account" | "linkPreview" | "removeLinkPreview">;
  readonly timelineKey: TimelineKey;
  /** The picture of the page that a message's link leads to. */
  readonly pictureOf: (itemId: ItemId, link: string, size: PictureSize) => Picture;
  /** Opens an address in the browser. */
  readonly open: (address: string) => void;
}
