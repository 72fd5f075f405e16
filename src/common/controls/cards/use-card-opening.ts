import { type RefObject, useRef, useState } from "react";
import { useWindowKey } from "../shortcuts/use-window-shortcut.ts";
import { closeOpenCards } from "./floating-card.tsx";
import { columnToBarFoot, type TargetBox } from "./placing.ts";

/** What a card needs that hangs from a button of a bar. */
export interface CardOpening {
  /** The button's column within its bar. */
  readonly under: TargetBox;
  readonly opener: RefObject<HTMLButtonElement | null>;
  readonly close: () => void;
}

interface TurnedCard {
  /** For the button that opens the card, and closes it. */
  readonly button: RefObject<HTMLButtonElement | null>;
  readonly turn: () => void;
  /** None while the card is closed. */
  readonly opening: CardOpening | undefined;
}

/** Whether the card of a bar's button is open. A key press anywhere in the window that `shortcut` accepts turns it too. */
export function useCardOpening(shortcut: (event: KeyboardEvent) => boolean = () => false): TurnedCard {
  const button = useRef<HTMLButtonElement>(null);
  const [under, setUnder] = useState<TargetBox>();
  const close = (): void => setUnder(undefined);
  const turn = (): void => setUnder(under ? undefined : columnToBarFoot(button.current));
  useWindowKey(shortcut, () => {
    // Under a dialogue the button can't be pressed, and its card would lie over the dialogue.
    if (button.current?.closest("[inert]")) return;
    if (!under) closeOpenCards();
    turn();
  });
  return { button, turn, opening: under && { under, opener: button, close } };
}
