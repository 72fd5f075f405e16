import type { Ref } from "react";
import type { RoomDrawing } from "../../common/controls/room-drawing.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { PageStores } from "../../common/core/page-stores.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import type { TimelineStore } from "../../common/core/timeline/timeline-store.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";

export interface ComposerHandle {
  readonly focus: () => void;
}

export interface ComposerProps {
  readonly core: Core;
  readonly timelineKey: TimelineKey;
  readonly room: RoomSummary | undefined;
  /** How the room is drawn; given for a room's box. */
  readonly drawing?: RoomDrawing;
  /** Given for a thread's box. */
  readonly threadTitle?: string;
  readonly spaceId: SpaceId | undefined;
  /** The timeline under which the box writes. */
  readonly timeline: TimelineStore;
  readonly composing: PageStores;
  readonly avatars: AvatarImages;
  /** Puts the keyboard focus on the newest message. */
  readonly toMessages: () => void;
  /** Runs once the reader has left the room by a command. */
  readonly afterLeaving: (roomId: RoomId) => void;
  readonly opener: RoomOpener;
  readonly ref?: Ref<ComposerHandle>;
}

/** Stands in for the message box. */
export function Composer(_: ComposerProps) {
  return null;
}
