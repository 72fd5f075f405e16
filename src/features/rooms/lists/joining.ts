import { type ProblemLines, problemLineOf, SERVER_PROBLEMS } from "../../../common/controls/problem-lines.ts";
import { ELLIPSIS } from "../../../common/controls/progress-lines.ts";
import { type ShowToast, useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import { stillThere } from "../../../common/core/places/still-there.ts";
import { RoomWork } from "../../../common/core/room-work.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { JoinableRoom } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/rooms/lists/joining");

const JOINABLE_PROBLEMS: ProblemLines = {
  ...SERVER_PROBLEMS,
  OtherServer: "The channel's server doesn't answer yours. Try again later.",
  Forbidden: "You need an invitation to join this channel, or you were banned from it.",
  NotFound: "The homeserver no longer finds this channel.",
};

/** Joins a channel of a space and gives whether that went well. Never fails: the reader is told. */
async function join(
  core: Pick<Core, "joinSpaceRoom">,
  toast: ShowToast,
  { roomId, via }: JoinableRoom,
): Promise<boolean> {
  try {
    await core.joinSpaceRoom(roomId, via);
    return true;
  } catch (error) {
    logger.warn("a joinable channel could not be joined", { roomId, error });
    const line = problemLineOf(JOINABLE_PROBLEMS, error);
    toast({ kind: "Failure", text: line ?? "The channel could not be joined. The log holds the details." });
    return false;
  }
}

const joinsUnderWay = new RoomWork();

/** Joins the channels that the reader presses, each once at a time, and opens the last one. */
export function useJoinableRows(
  core: Core,
  chosenPlace: ChosenPlaceStore,
): { readonly onJoin: (room: JoinableRoom) => void; readonly joining: ReadonlyMap<RoomId, string> } {
  const toast = useToast();
  const joining = useStore(joinsUnderWay);
  const joinAndOpen = async (room: JoinableRoom): Promise<void> => {
    const isStillThere = stillThere(chosenPlace);
    if (!(await join(core, toast, room)) || !isStillThere()) return;
    chosenPlace.chooseRoom(room.roomId);
  };
  const onJoin = useLatest((room: JoinableRoom): void => {
    const { roomId } = room;
    if (joinsUnderWay.snapshot().has(roomId)) return;
    void joinsUnderWay.during(roomId, `Joining${ELLIPSIS}`, () => joinAndOpen(room));
  });
  return { onJoin, joining };
}
