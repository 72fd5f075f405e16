import type { MouseEvent } from "react";
import type { CardAnchor } from "../../../common/controls/cards/placing.ts";

/** Between a row's button or toolbar and the card beside it. */
const CARD_GAP = 8;

export const besideAnchor = (element: Element): CardAnchor => ({
  kind: "Beside",
  side: "Left",
  gap: CARD_GAP,
  target: element.getBoundingClientRect(),
});

/** Where a card opens that a button asks for: at the pointer, or beside the button that the keyboard pressed. */
export function clickAnchor({ detail, clientX, clientY, currentTarget }: MouseEvent): CardAnchor {
  // The engine counts no clicks for a key press.
  return detail === 0 ? besideAnchor(currentTarget) : { kind: "Point", x: clientX, y: clientY };
}
