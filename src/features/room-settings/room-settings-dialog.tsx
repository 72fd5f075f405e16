import { StandInDialog } from "../../common/controls/dialogs/stand-in-dialog.tsx";
import type { Core } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomId, SpaceId } from "../../shared/core-port/identifiers.ts";
import type { RoomSettings } from "../../shared/core-port/rooms.ts";

interface RoomSettingsDialogProps {
  readonly core: Core;
  readonly roomId: RoomId;
  readonly spaceId?: SpaceId | undefined;
  readonly avatars: AvatarImages;
  readonly objectUrls: ObjectUrls;
  readonly onInvite: (settings: RoomSettings) => void;
  /** Runs once the channel is deleted. */
  readonly onDeleted: (roomId: RoomId) => void;
  readonly onClose: () => void;
}

/** Stands in for the settings of a room or space. */
export function RoomSettingsDialog({ onClose }: RoomSettingsDialogProps) {
  return <StandInDialog title="Settings" onClose={onClose} />;
}
