import type { Core } from "../../common/core/core.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";

interface InboxButtonProps {
  readonly core: Core;
  readonly clock: () => number;
  readonly avatars: AvatarImages;
  readonly opening: RoomOpener;
}

/** Stands in for the band's inbox. */
export function InboxButton(_: InboxButtonProps) {
  return null;
}
