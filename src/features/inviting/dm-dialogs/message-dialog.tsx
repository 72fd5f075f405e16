import { StandInDialog } from "../../../common/controls/dialogs/stand-in-dialog.tsx";
import type { Core } from "../../../common/core/core.ts";
import type { ObjectUrls } from "../../../common/core/object-urls.ts";
import type { AvatarImages } from "../../../common/core/pictures/avatar-images.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { RoomId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";

export type MessageDialogSubject =
  { readonly kind: "NewMessage" } | { readonly kind: "AddToDm"; readonly roomId: RoomId; readonly partner: PersonFace };

interface MessageDialogProps {
  readonly core: Core;
  readonly subject: MessageDialogSubject;
  readonly avatars: AvatarImages;
  readonly objectUrls: ObjectUrls;
  readonly opener: RoomOpener;
  /** Opens the conversation with the one picked person; gives whether it did. */
  readonly openPerson: (userId: UserId) => Promise<boolean>;
  readonly onClose: () => void;
}

/** Stands in for the dialogue that starts a conversation. */
export function MessageDialog({ subject, onClose }: MessageDialogProps) {
  return <StandInDialog title={subject.kind === "NewMessage" ? "New Message" : "Add to DM"} onClose={onClose} />;
}
