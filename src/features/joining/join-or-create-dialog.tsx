import { StandInDialog } from "../../common/controls/dialogs/stand-in-dialog.tsx";
import type { Core } from "../../common/core/core.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { JoinedRoom } from "../../shared/core-port/rooms.ts";

interface JoinOrCreateDialogProps {
  readonly core: Core;
  readonly avatars: AvatarImages;
  /** Given, the dialogue opens on joining the room of that address. */
  readonly address?: string | undefined;
  readonly onLanded: (joined: JoinedRoom) => void;
  readonly onClose: () => void;
}

/** Stands in for the dialogue in which the reader joins or makes a room or space. */
export function JoinOrCreateDialog({ onClose }: JoinOrCreateDialogProps) {
  return <StandInDialog title="Join or create" onClose={onClose} />;
}
