/*
 * Joins a space's channel on a press and has the opener take the reader there. The hook hands out
 * onJoin to start a join and joining, the live map of progress words by room id. A failure ends in
 * a log entry and a toast.
 */
import { type ProblemLines, problemLineOf, SERVER_PROBLEMS } from "../../../common/controls/problem-lines.ts";
import { ELLIPSIS } from "../../../common/controls/progress-lines.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useLatest } from "../../../common/controls/use-latest.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { RoomWork } from "../../../common/core/room-work.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { JoinableRoom } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/rooms/lists/joining");

/**
 * The three lines stand after the spread so that they win over general ones for the same problems.
 */
const JOINABLE_PROBLEMS: ProblemLines = {
  ...SERVER_PROBLEMS,
  OtherServer: "The channel's server doesn't answer yours. Try again later.",
  Forbidden: "You need an invitation to join this channel, or you were banned from it.",
  NotFound: "The homeserver no longer finds this channel.",
};

/**
 * Shared by all users of the hook, so a join stays known when the list is unmounted and another is
 * made.
 */
const joinsUnderWay = new RoomWork();

/** Joins a space's channels that the reader presses, each once at a time, and opens the last one. */
export function useJoinableRows(
  core: Core,
  opener: Pick<RoomOpener, "openMade" | "waitAgain">,
  spaceId: SpaceId,
): { readonly onJoin: (room: JoinableRoom) => void; readonly joining: ReadonlyMap<RoomId, string> } {
  const toast = useToast();
  const joining = useStore(joinsUnderWay);
  // Catches its own failures, which is why onJoin can drop the promise.
  const joinAndOpen = async ({ roomId, displayName, via }: JoinableRoom): Promise<void> => {
    // The core's call is wrapped so that the opener gets a promise of the room's id.
    const join = async (): Promise<RoomId> => {
      await core.joinSpaceRoom(roomId, via);
      return roomId;
    };
    try {
      await opener.openMade(join(), { asked: roomId, address: `#${displayName}`, spaceId });
    } catch (error) {
      logger.warn("a joinable channel could not be joined", { roomId, error });
      // Has no value for a problem without a line, and the toast then points to the log.
      const line = problemLineOf(JOINABLE_PROBLEMS, error);
      toast({ kind: "Failure", text: line ?? "The channel could not be joined. The log holds the details." });
    }
  };
  const onJoin = useLatest((room: JoinableRoom): void => {
    const { roomId } = room;
    // The snapshot is read at the press. Since during wraps joinAndOpen as a whole, a channel
    // counts as being joined until the opener is done too, and a press before that just renews the
    // wait.
    if (joinsUnderWay.snapshot().has(roomId)) opener.waitAgain(roomId);
    else void joinsUnderWay.during(roomId, `Joining${ELLIPSIS}`, () => joinAndOpen(room));
  });
  return { onJoin, joining };
}
