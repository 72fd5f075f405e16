import type { Core } from "../../common/core/core.ts";
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import type { System } from "../../common/core/system.ts";

interface PinButtonProps {
  readonly core: Core;
  readonly room: RoomSummary;
  readonly avatars: AvatarImages;
  readonly clock: () => number;
  readonly opener: RoomOpener;
  readonly system: System;
}

/** Stands in for the header's button of the pinned messages. */
export function PinButton(_: PinButtonProps) {
  return null;
}
