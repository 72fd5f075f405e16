import { nameInSentence } from "../../common/controls/name-in-sentence.ts";
import type { ShowToast } from "../../common/controls/toasts/use-toast.ts";
import type { RoomOpener } from "../../common/core/places/room-opener.ts";
import type { SendOutcome } from "../../shared/core-port/composing.ts";
import { overtakenText, refusalText } from "./command-words.ts";

export type ModerateOutcome = Extract<SendOutcome, { readonly kind: "Moderate" }>;

/**
 * Carries out a command that the reader has agreed to. The homeserver may have it wait for minutes, and the next one is not to
 * be written behind it: so it is out of the box by then, and back after a refusal unless the reader has written since.
 */
export type CarryOut = (command: () => Promise<void>) => Promise<void>;

/** What is left to do after a command. */
export interface CommandSteps {
  readonly leave: (carryOut: CarryOut) => Promise<void>;
  readonly opener: Pick<RoomOpener, "openMade">;
}

/** The box that a text was sent from. */
interface OutcomeBox {
  /** Puts the sent text and its reply back; where the reader has written on, the text waits for their next visit. */
  readonly takeBack: () => void;
  /** Puts a command and its reply back, unless the reader has written on: the next one would go out behind it. */
  readonly giveBack: () => void;
  readonly carryOut: CarryOut;
  readonly toast: ShowToast;
  readonly moderate: (outcome: ModerateOutcome, carryOut: CarryOut) => Promise<void>;
  readonly leave: CommandSteps["leave"];
  /** Whether the reader has done nothing since they sent it. */
  readonly isStillIdle: () => boolean;
}

/**
 * Acts on what became of a sent text. A command that still asks the reader stands in the box until they agree; under the
 * hands of one who has gone on, its question would take the next Enter for a yes.
 */
export async function answerOutcome(outcome: SendOutcome, box: OutcomeBox): Promise<void> {
  switch (outcome.kind) {
    case "Sent":
    case "Blank":
    case "Messaged":
      return;
    case "Refused":
      box.takeBack();
      box.toast({ kind: "Failure", text: refusalText(outcome) });
      return;
    case "Moderate":
    case "Leave":
      box.giveBack();
      if (!box.isStillIdle()) {
        const text =
          outcome.kind === "Moderate"
            ? overtakenText(outcome.command, nameInSentence(outcome.displayName))
            : overtakenText("Leave");
        box.toast({ kind: "Failure", text });
        return;
      }
      return outcome.kind === "Moderate" ? box.moderate(outcome, box.carryOut) : box.leave(box.carryOut);
  }
}
