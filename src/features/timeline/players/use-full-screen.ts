import { type RefObject, useLayoutEffect, useState } from "react";

interface FullScreen {
  /** The frame fills the screen. */
  readonly shown: boolean;
  readonly toggle: () => void;
}

/**
 * Lets a frame fill the window, and the window the screen. To a page that asks for the screen itself the engine adds a hint
 * with the page's address.
 */
export function useFullScreen(frame: RefObject<HTMLElement | null>, fillScreen: (on: boolean) => void): FullScreen {
  const [shown, setShown] = useState(false);

  useLayoutEffect(() => {
    const element = frame.current;
    if (!shown || !element) return;
    element.popover = "manual";
    element.showPopover();
    fillScreen(true);

    // The key is for nothing that lies under the film.
    const pressed = (event: KeyboardEvent): void => {
      if (event.key !== "Escape") return;
      event.preventDefault();
      event.stopPropagation();
      setShown(false);
    };
    window.addEventListener("keydown", pressed, true);
    return () => {
      window.removeEventListener("keydown", pressed, true);
      element.popover = null;
      fillScreen(false);
    };
  }, [shown, frame, fillScreen]);

  return { shown, toggle: () => setShown((before) => !before) };
}
