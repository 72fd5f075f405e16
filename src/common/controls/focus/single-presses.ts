import { useEffect } from "react";

/**
 * A key that is held presses one button, once. What comes up under it, a dialogue's answer or the button that gets the
 * focus back from a closed menu, is not pressed by what the reader meant for something else.
 */
export function useSinglePresses(): void {
  useEffect(() => {
    const pressed = (event: KeyboardEvent): void => {
      const { target, key, repeat } = event;
      const isPress =
        (target instanceof HTMLButtonElement && (key === "Enter" || key === " ")) ||
        (target instanceof HTMLInputElement && key === "Enter");
      if (repeat && isPress) event.preventDefault();
    };
    document.addEventListener("keydown", pressed, true);
    return () => document.removeEventListener("keydown", pressed, true);
  }, []);
}
