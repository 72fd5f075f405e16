/*
 * Lays out the dialogue that adds people to a group that exists already. The hook owns the picking
 * and the adding, and the shared picker dialogue draws the list with the button beside its search.
 * While people are being added, the button is disabled and a line tells of it.
 */
import { Button } from "../../../common/controls/buttons/button.tsx";
import { ProgressLine } from "../../../common/controls/notices/progress-line.tsx";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { PickerDialog } from "../picker/picker-dialog.tsx";
import { useGroupInviteDialog } from "./use-group-invite-dialog.ts";

interface GroupInviteDialogProps {
  readonly core: Core;
  readonly roomId: RoomId;
  /**
   * Reached in two ways: through the hook once everybody was added, and from the picker dialogue
   * when the reader closes it.
   */
  readonly onClose: () => void;
}

/** Adds people to a group conversation. */
export function GroupInviteDialog({ core, roomId, onClose }: GroupInviteDialogProps) {
  const { picker, busy, disabled, add } = useGroupInviteDialog(core, useToast(), roomId, onClose);
  return (
    <PickerDialog
      title="Invite to Group DM"
      picker={picker}
      listHeight="Full"
      besideSearch={
        <Button kind="Primary" size="Large" type="button" disabled={disabled} onClick={add}>
          Add
        </Button>
      }
      onClose={onClose}
    >
      <ProgressLine text={busy ? "Adding" : undefined} />
    </PickerDialog>
  );
}
