/*
 * Makes the device's dark mode a React value: subscribe reports that the media query changed, and
 * isDark gives the answer of the moment as a boolean, which React can compare.
 */
import { useSyncExternalStore } from "react";
import { COLOUR_SCHEME_QUERY } from "../../../../common/look/root-theme.ts";

/** Whether the device is dark now. */
export const useDeviceDark = (): boolean => useSyncExternalStore(subscribe, isDark);

const isDark = (): boolean => window.matchMedia(COLOUR_SCHEME_QUERY).matches;

function subscribe(listener: () => void): () => void {
  const query = window.matchMedia(COLOUR_SCHEME_QUERY);
  query.addEventListener("change", listener);
  return () => query.removeEventListener("change", listener);
}
