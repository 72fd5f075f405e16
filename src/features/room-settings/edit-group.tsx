import { useMemo, useState } from "react";
import { StandInDialog } from "../../common/controls/dialogs/stand-in-dialog.tsx";
import type { Core } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import type { AvatarImages } from "../../common/core/pictures/avatar-images.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";

/** The group conversation that is asked to be edited. */
export interface EditGroupRequest {
  readonly roomId: RoomId | undefined;
  readonly editGroup: (roomId: RoomId) => void;
  readonly close: () => void;
}

export function useEditGroupRequest(): EditGroupRequest {
  const [roomId, setRoomId] = useState<RoomId>();
  return useMemo(() => ({ roomId, editGroup: setRoomId, close: () => setRoomId(undefined) }), [roomId]);
}

interface EditGroupHostProps {
  readonly request: EditGroupRequest;
  readonly core: Core;
  readonly avatars: AvatarImages;
  readonly objectUrls: ObjectUrls;
}

/** Stands in for the dialogue that names a group conversation. */
export function EditGroupHost({ request }: EditGroupHostProps) {
  if (request.roomId === undefined) return null;
  return <StandInDialog title="Edit Group" onClose={request.close} />;
}
