import { StandInDialog } from "../../../common/controls/dialogs/stand-in-dialog.tsx";
import type { Core } from "../../../common/core/core.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { System } from "../../../common/core/system.ts";
import type { InviteSubject } from "./invite-subject.ts";

interface InviteDialogProps {
  readonly core: Core;
  readonly subject: InviteSubject;
  readonly avatars: AvatarImages;
  readonly system: System;
  readonly onClose: () => void;
}

/** Stands in for the dialogue that invites people to a room or space. */
export function InviteDialog({ subject, onClose }: InviteDialogProps) {
  return <StandInDialog title={`Invite friends to ${subject.name}`} onClose={onClose} />;
}
