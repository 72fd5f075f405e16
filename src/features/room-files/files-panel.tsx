import type { Core } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import type { System } from "../../common/core/system.ts";
import type { EventId, RoomId } from "../../shared/core-port/identifiers.ts";

interface FilesPanelProps {
  readonly core: Core;
  readonly roomId: RoomId;
  readonly system: System;
  readonly objectUrls: ObjectUrls;
  readonly onJump: (eventId: EventId) => void;
  readonly onClose: () => void;
}

/** Stands in for a room's files. */
export function FilesPanel(_: FilesPanelProps) {
  return null;
}
