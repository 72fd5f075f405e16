/*
 * Gives the lists two handlers that end a conversation: closing a direct conversation goes to
 * closeConversation, and leaving a group goes through askAndLeave. The dialog layer and the toasts
 * come from hooks, so this runs as part of a component. Both handlers drop their promise with
 * void, so a click returns at once and the caller learns nothing of the outcome.
 */
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { askAndLeave } from "../../../common/controls/room-menus/leaving.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { closeConversation } from "../menus/close-conversation.ts";

/** How conversations leave the lists. Both functions stay the same. */
export function useConversationEnds(
  core: Core,
  chosenPlace: ChosenPlaceStore,
): { readonly onCloseDm: (room: RoomSummary) => void; readonly onLeaveGroup: (room: RoomSummary) => void } {
  const dialogs = useDialogLayer();
  const toast = useToast();
  const leaveGroup = async ({ roomId, displayName: name }: RoomSummary): Promise<void> => {
    // The place changes after a leave that askAndLeave reports as true; with any falsy answer the
    // reader stays where they are.
    if (await askAndLeave(dialogs, toast, { kind: "Group", name }, () => core.leaveRoom(roomId))) {
      chosenPlace.openAfterLeaving(roomId);
    }
  };
  return {
    onCloseDm: useLatest(({ roomId }: RoomSummary) => void closeConversation(core, chosenPlace, toast, roomId)),
    onLeaveGroup: useLatest((room: RoomSummary) => void leaveGroup(room)),
  };
}
