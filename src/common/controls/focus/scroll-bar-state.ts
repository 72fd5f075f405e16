/** How long the bar stays after the last scroll. */
export const SCROLL_HOLD_MS = 800;

interface ScrollBarState {
  readonly pointerOver: boolean;
  /** Until when a scroll holds the bar, in milliseconds of the wall clock. */
  readonly heldUntil?: number;
}

export type ScrollBarEvent =
  { readonly kind: "PointerEntered" | "PointerLeft" } | { readonly kind: "Scrolled" | "Elapsed"; readonly at: number };

export const SCROLL_BAR_AT_REST: ScrollBarState = { pointerOver: false };

export const isScrollBarHeld = (state: ScrollBarState): boolean => state.heldUntil !== undefined;

export const isScrollBarShown = (state: ScrollBarState): boolean => state.pointerOver || isScrollBarHeld(state);

/** The bar's state after an event; a timer that fires before the newest hold is over changes nothing. */
export function nextScrollBarState(state: ScrollBarState, event: ScrollBarEvent): ScrollBarState {
  switch (event.kind) {
    case "PointerEntered":
      return { ...state, pointerOver: true };
    case "PointerLeft":
      return { ...state, pointerOver: false };
    case "Scrolled":
      return { ...state, heldUntil: event.at + SCROLL_HOLD_MS };
    case "Elapsed":
      if (state.heldUntil === undefined || event.at < state.heldUntil) return state;
      return { pointerOver: state.pointerOver };
  }
}
