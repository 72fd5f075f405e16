import type { ShowToast } from "../../common/controls/toasts/use-toast.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import type { SendOutcome } from "../../shared/core-port/composing.ts";
import type { RoomId } from "../../shared/core-port/identifiers.ts";
import { overtakenText, refusalText } from "./command-words.ts";
import type { ModerateOutcome } from "./use-command-moderation.ts";

/** What is left to do after a command. */
export interface CommandSteps {
  readonly leave: (clear: () => void) => Promise<void>;
  readonly opener: Pick<RoomOpener, "later">;
}

/** The box that a text was sent from. */
interface OutcomeBox {
  /** Puts the sent text and its reply back; where the reader has written on, the text waits for their next visit. */
  readonly takeBack: () => void;
  /** Puts a command and its reply back, unless the reader has written on. */
  readonly giveBack: () => void;
  /** Empties the box if it holds the sent text. */
  readonly clear: () => void;
  readonly toast: ShowToast;
  readonly moderate: (outcome: ModerateOutcome, clear: () => void, giveBack: () => void) => Promise<void>;
  readonly leave: CommandSteps["leave"];
  /** Opens the conversation that a command wrote to. */
  readonly open: (roomId: RoomId) => Promise<unknown>;
  /** Whether the reader has done nothing since they sent it. */
  readonly isStillIdle: () => boolean;
}

/**
 * Acts on what became of a sent text. A command that still asks the reader stands in the box until it is done; under the
 * hands of one who has gone on, its question would take the next Enter for a yes.
 */
export async function answerOutcome(outcome: SendOutcome, box: OutcomeBox): Promise<void> {
  switch (outcome.kind) {
    case "Sent":
    case "Blank":
      return;
    case "Refused":
      box.takeBack();
      box.toast({ kind: "Failure", text: refusalText(outcome) });
      return;
    case "Moderate":
    case "Leave":
      box.giveBack();
      if (!box.isStillIdle()) {
        box.toast({ kind: "Failure", text: overtakenText(outcome.kind === "Moderate" ? outcome.command : "Leave") });
        return;
      }
      return outcome.kind === "Moderate" ? box.moderate(outcome, box.clear, box.giveBack) : box.leave(box.clear);
    case "Messaged":
      await box.open(outcome.roomId);
  }
}
