/*
 * Keeps which group is being edited and shows the dialog for it, whose code is loaded separately
 * by a dynamic import. One place calls editGroup with a room's id, the host draws the dialog while
 * that id is set, and close clears it.
 */
import { useMemo, useState } from "react";
import { lateView } from "../../common/controls/late-view.tsx";
import type { Core } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";

const EditGroupDialog = lateView(async () => (await import("./edit-group-dialog.tsx")).EditGroupDialog);

/** The group conversation that is asked to be edited. */
export interface EditGroupRequest {
  readonly roomId: RoomId | undefined;
  readonly editGroup: (roomId: RoomId) => void;
  readonly close: () => void;
}

export function useEditGroupRequest(): EditGroupRequest {
  const [roomId, setRoomId] = useState<RoomId>();
  // The same object is given until the id changes, so it can stand in dependency lists.
  return useMemo(() => ({ roomId, editGroup: setRoomId, close: () => setRoomId(undefined) }), [roomId]);
}

interface EditGroupHostProps {
  readonly request: EditGroupRequest;
  readonly core: Core;
  readonly objectUrls: ObjectUrls;
}

export function EditGroupHost({ request: { roomId, close }, core, objectUrls }: EditGroupHostProps) {
  if (roomId === undefined) return null;
  // Another room gets a new dialog, so no draft passes from one group to the next.
  return <EditGroupDialog key={roomId} core={core} roomId={roomId} objectUrls={objectUrls} onClose={close} />;
}
