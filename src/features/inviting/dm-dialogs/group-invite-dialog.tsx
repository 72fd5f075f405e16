import { StandInDialog } from "../../../common/controls/dialogs/stand-in-dialog.tsx";
import type { Core } from "../../../common/core/core.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";

interface GroupInviteDialogProps {
  readonly core: Core;
  readonly roomId: RoomId;
  readonly avatars: AvatarImages;
  readonly onClose: () => void;
}

/** Stands in for the dialogue that adds people to a group conversation. */
export function GroupInviteDialog({ onClose }: GroupInviteDialogProps) {
  return <StandInDialog title="Invite to Group DM" onClose={onClose} />;
}
