import type { MouseEvent } from "react";

/** Keeps the focus where it is, in a field that is being typed in for instance, when a control is pressed. */
export const FOCUS_AWAY = {
  tabIndex: -1,
  onMouseDown: (event: MouseEvent): void => event.preventDefault(),
} as const;
