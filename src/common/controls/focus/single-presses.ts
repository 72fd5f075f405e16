import { useEffect } from "react";

/**
 * A key that is held presses one button, once. What comes up under it, a dialogue's answer, a picker's field or the
 * button that gets the focus back from a closed menu, hears nothing of what the reader meant for something else.
 */
export function useSinglePresses(): void {
  useEffect(() => {
    const pressed = (event: KeyboardEvent): void => {
      const { target, key, repeat } = event;
      const isPress =
        (target instanceof HTMLButtonElement && (key === "Enter" || key === " ")) ||
        (target instanceof HTMLInputElement && key === "Enter");
      if (!repeat || !isPress) return;
      event.preventDefault();
      event.stopPropagation();
    };
    document.addEventListener("keydown", pressed, true);
    return () => document.removeEventListener("keydown", pressed, true);
  }, []);
}
