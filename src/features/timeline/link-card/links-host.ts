import type { PictureSource } from "../../../common/controls/pictures/picture-source.ts";
import type { Core } from "../../../common/core/core.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";

/** What the link cards of one timeline need. */
export interface LinksHost {
  readonly core: Pick<Core, "linkPreview" | "removeLinkPreview">;
  readonly timelineKey: TimelineKey;
  /** The pictures of the linked pages. */
  readonly pictures: PictureSource;
  /** Opens an address in the browser. */
  readonly open: (address: string) => void;
}
