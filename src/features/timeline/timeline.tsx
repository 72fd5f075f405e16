import type { Ref } from "react";
import type { SenderActions } from "../../common/controls/people/profile-host.ts";
import type { Core } from "../../common/core/core.ts";
import type { RoomSummary } from "../../common/core/page-records.ts";
import type { PageStores } from "../../common/core/page-stores.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { System } from "../../common/core/system.ts";
import type { SpaceId } from "../../shared/core-port/identifiers.ts";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";
import type { PlaybackStore } from "./players/playback-store.ts";

export interface TimelineHandle {
  /** Puts the keyboard focus on the newest message. */
  readonly focusNewest: () => void;
}

export interface TimelineProps {
  readonly core: Core;
  readonly timelineKey: TimelineKey;
  readonly room: RoomSummary | undefined;
  readonly spaceId: SpaceId | undefined;
  readonly reading: PageStores;
  readonly clock: () => number;
  readonly avatars: AvatarImages;
  readonly playback: PlaybackStore;
  readonly system: System;
  readonly senders: SenderActions;
  readonly openThread: (key: Required<TimelineKey>, root?: MessageLine) => void;
  /** Puts the keyboard focus into the message box. */
  readonly toComposer: () => void;
  readonly ref?: Ref<TimelineHandle>;
}

/** Stands in for the message list of a room or thread. */
export function Timeline(_: TimelineProps) {
  return null;
}
