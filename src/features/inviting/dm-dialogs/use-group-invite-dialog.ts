/*
 * Holds the state of the dialogue that adds people to a group. A press of the button sends the
 * picked people to the core in one call. If all were added the dialogue closes; otherwise a toast
 * tells why, and it stays open for another try with whoever is still picked.
 */
import { useState } from "react";
import { useOwnClose } from "../../../common/controls/dialogs/use-own-close.ts";
import { useFocusBack } from "../../../common/controls/focus/use-focus-back.ts";
import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { addOutcomeOf } from "../add-outcome.ts";
import { type PeoplePicking, usePeoplePicker } from "../picker/use-people-picker.ts";

const logger = new Logger("features/inviting/dm-dialogs/use-group-invite-dialog");

export function useGroupInviteDialog(
  core: Core,
  toast: ShowToast,
  roomId: RoomId,
  onClose: () => void,
): {
  readonly picker: PeoplePicking;
  readonly busy: boolean;
  readonly disabled: boolean;
  readonly add: () => void;
} {
  const picker = usePeoplePicker(core, toast, roomId);
  const [busy, setBusy] = useState(false);
  const close = useOwnClose(onClose);
  useFocusBack(busy);
  const { picked } = picker;

  /** Gives whether everybody was added. Whoever was is picked no longer, so that a second try is for the others. */
  const addPicked = async (): Promise<boolean> => {
    try {
      const userIds = picked.map(({ userId }) => userId);
      // The core answers with those it refused. With Jonas and Léa picked and Léa refused, the
      // outcome lists Jonas as invited; he is unticked below, and the next try sends Léa alone.
      const outcome = addOutcomeOf(picked, await core.addToGroup(roomId, userIds));
      if (outcome.kind === "AllInvited") return true;
      toast({ kind: "Failure", text: outcome.text });
      for (const userId of outcome.invited) picker.untick(userId);
    } catch (error) {
      logger.warn("people could not be added to a group direct message", {
        roomId,
        error,
      });
      // The call failed as a whole, so nobody is unticked and the same people can be sent again.
      toast({ kind: "Failure", text: "The people could not be added." });
    }
    return false;
  };
  const add = async (): Promise<void> => {
    // Without anybody picked the core is not asked, and a second press during a running call does
    // nothing.
    if (busy || picked.length === 0) return;
    setBusy(true);
    // After a success "busy" stays set, so the button cannot be used again while the dialogue
    // goes.
    if (await addPicked()) close();
    else setBusy(false);
  };
  return {
    picker,
    busy,
    disabled: busy || picked.length === 0,
    add: () => void add(),
  };
}
