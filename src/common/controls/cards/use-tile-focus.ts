import { type RefCallback, useCallback } from "react";
import { watchFocus } from "../focus/watch-focus.ts";

/**
 * Lets the keyboard go on where a tile went away under it: to the same button of the tile that has come into its place.
 * Takes the panel round the list.
 */
export function useTileFocus(): RefCallback<HTMLElement> {
  return useCallback((panel: HTMLElement | null) => {
    if (!panel) return;
    const tiles = (): HTMLElement[] => [...panel.querySelectorAll("li")];
    let [index, label] = [0, ""];
    const focused = ({ target }: FocusEvent): void => {
      if (!(target instanceof HTMLElement)) return;
      index = tiles().findIndex((tile) => tile.contains(target));
      label = target.ariaLabel ?? "";
    };
    panel.addEventListener("focusin", focused);
    const unwatch = watchFocus(panel, () => {
      const next = tiles().at(index) ?? tiles().at(-1);
      const buttons = [...(next?.querySelectorAll("button") ?? [])];
      buttons.find((button) => button.ariaLabel === label)?.focus();
    });
    return () => {
      panel.removeEventListener("focusin", focused);
      unwatch();
    };
  }, []);
}
