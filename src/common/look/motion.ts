/**
 * Decides whether motion is reduced and marks the root with the outcome.
 */
export const MOTION_QUERY = "(prefers-reduced-motion: reduce)";

type Motion = "runs" | "reduced";

export function motionInForce({
  reducedMotion,
  syncMotion,
  systemReduces,
}: {
  readonly reducedMotion: boolean;
  /** The reader follows the system in this. */
  readonly syncMotion: boolean;
  readonly systemReduces: boolean;
}): Motion {
  // The system counts only while it is followed: false, false, true gives "runs", and false, true,
  // true gives "reduced".
  return reducedMotion || (syncMotion && systemReduces) ? "reduced" : "runs";
}

export function writeMotion(root: HTMLElement, motion: Motion): void {
  if (motion === "reduced") root.dataset.motion = "reduced";
  else delete root.dataset.motion;
}
