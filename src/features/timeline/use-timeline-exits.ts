/*
 * Gathers the ways out of a timeline into one record bound to its room: to the message box, a
 * thread, another room, the successor of this room, device verification and links. Most of them
 * pass straight on to what the caller handed in. `openNewRoom` does more: it joins, hands on the
 * text left in the old room, opens the new one, and tells a failure by log and toast.
 */
import { useMemo } from "react";
import { type ProblemLines, problemLineOf, SERVER_PROBLEMS } from "../../common/controls/problem-lines.ts";
import type { FollowLink } from "../../common/controls/room-menus/room-requests.ts";
import { useToast } from "../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../common/core/core.ts";
import type { VerificationStore } from "../../common/core/encryption/verification-store.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import type { LeftTexts } from "../../common/core/timeline/left-texts.ts";
import type { EventId, RoomId } from "../../shared/core-port/identifiers.ts";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import { Logger } from "../../shared/log.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";

const logger = new Logger("features/timeline/use-timeline-exits");

/**
 * The two lines stand after the spread so that they win over general lines for the same problems.
 */
const NEW_ROOM_PROBLEMS: ProblemLines = {
  ...SERVER_PROBLEMS,
  Forbidden: "You need an invitation to the new room, or you were banned from it.",
  NotFound: "The new room can't be found.",
};

/** Where the messages of a timeline lead their reader. The record stays the same while that timeline is shown. */
export interface TimelineExits {
  /** Puts the keyboard focus into the message box; or a text that could not go where it was meant to, and that alone. */
  readonly toComposer: (written?: string) => void;
  /**
   * Takes only the root's event id; the room is added from the timeline's own.
   */
  readonly openThread: (rootEventId: EventId) => void;
  readonly openRoom: (roomId: RoomId) => void;
  /** Joins and opens the room where this one goes on. */
  readonly openNewRoom: () => Promise<void>;
  readonly verifyDevice: () => void;
  readonly followLink: FollowLink;
}

interface ExitInputs {
  readonly core: Pick<Core, "joinNewRoom">;
  readonly verification: VerificationStore;
  readonly leftTexts: LeftTexts;
  readonly opener: Pick<RoomOpener, "open" | "openMade">;
  readonly openThread: (key: Required<TimelineKey>, root?: MessageLine) => void;
  readonly toComposer: (written?: string) => void;
  readonly followLink: FollowLink;
}

export function useTimelineExits(roomId: RoomId, inputs: ExitInputs): TimelineExits {
  const { core, verification, leftTexts, opener, openThread, toComposer, followLink } = inputs;
  const toast = useToast();
  // Depends on the single inputs and not on the record that holds them, which `Timeline` makes
  // anew on every render. The result stays the same only if the caller's functions do.
  return useMemo(
    () => ({
      toComposer,
      openThread: (threadRootId) => openThread({ roomId, threadRootId }),
      openRoom: (other) => void opener.open(other),
      openNewRoom: async () => {
        // The left text can move only once the join has given the new room's id. It moves before
        // the promise resolves, so whoever waits for that id finds the text already handed on.
        // When the join fails, the text stays with the old room.
        const join = async (): Promise<RoomId> => {
          const next = await core.joinNewRoom(roomId);
          leftTexts.handOn(roomId, next);
          return next;
        };
        try {
          // Gets the running promise and not the finished id, so the opener knows of the room
          // while the join still goes on. Awaited here so that a rejection reaches the `catch`.
          await opener.openMade(join(), { asked: roomId, address: "the new room" });
        } catch (error) {
          logger.warn("the room where another one goes on could not be joined", { roomId, error });
          // An error without a line of its own gets the general sentence.
          const text = problemLineOf(NEW_ROOM_PROBLEMS, error) ?? "The new room could not be joined.";
          toast({ kind: "Failure", text });
        }
      },
      verifyDevice: () => verification.start({ kind: "Request" }),
      followLink,
    }),
    [roomId, core, verification, leftTexts, opener, openThread, toComposer, followLink, toast],
  );
}
