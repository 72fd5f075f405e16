import type { ShowToast } from "../../common/controls/toasts/use-toast.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import type { SendOutcome } from "../../shared/core-port/composing.ts";
import { Logger } from "../../shared/log.ts";
import { refusalText } from "./command-words.ts";
import type { ModerateOutcome } from "./use-command-moderation.ts";

const logger = new Logger("features/composer/use-composer-text");

/** What is left to do after a command. */
export interface CommandSteps {
  readonly leave: (clear: () => void) => Promise<void>;
  readonly opener: Pick<RoomOpener, "open">;
}

/** The box that a text was sent from. */
export interface OutcomeBox {
  /** Puts the sent text and its reply back. */
  readonly giveBack: () => void;
  /** Empties the box if it holds the sent text. */
  readonly clear: () => void;
  readonly toast: ShowToast;
  readonly moderate: (outcome: ModerateOutcome, clear: () => void) => Promise<void>;
  readonly steps: CommandSteps;
}

/** Acts on what became of a sent text. A command that still asks the reader stands in the box until it is done. */
export async function answerOutcome(outcome: SendOutcome, box: OutcomeBox): Promise<void> {
  switch (outcome.kind) {
    case "Sent":
    case "Blank":
      return;
    case "Refused":
      box.giveBack();
      box.toast({ kind: "Failure", text: refusalText(outcome) });
      return;
    case "Moderate":
      box.giveBack();
      return box.moderate(outcome, box.clear);
    case "Leave":
      box.giveBack();
      return box.steps.leave(box.clear);
    case "Messaged": {
      const { roomId } = outcome;
      try {
        await box.steps.opener.open(roomId);
      } catch (error) {
        logger.warn("the conversation a command sent to could not be opened", { roomId, error });
      }
    }
  }
}
