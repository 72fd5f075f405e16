import type { Core } from "../../common/core/core.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";

interface ThreadsButtonProps {
  readonly core: Core;
  readonly roomId: RoomId;
  readonly avatars: AvatarImages;
  readonly openThread: (key: Required<TimelineKey>, root?: MessageLine) => void;
}

/** Stands in for the header's button of a room's threads. */
export function ThreadsButton(_: ThreadsButtonProps) {
  return null;
}
