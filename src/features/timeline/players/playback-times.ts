const UNKNOWN = "-:--";

const twoDigits = (value: number): string => String(value).padStart(2, "0");

/** A length of time as players show it: 0:07, 12:30, 1:02:09. */
export function playbackTime(ms: number): string {
  const seconds = Math.max(0, Math.floor(ms / 1000));
  const minutes = Math.floor(seconds / 60);
  const hours = Math.floor(minutes / 60);
  const end = twoDigits(seconds % 60);
  return hours > 0 ? `${hours}:${twoDigits(minutes % 60)}:${end}` : `${minutes}:${end}`;
}

/** Where a player is and how long it plays. */
export function playbackTimes(positionMs: number, lengthMs: number | undefined): string {
  if (lengthMs !== undefined) return `${playbackTime(positionMs)} / ${playbackTime(lengthMs)}`;
  return `${positionMs > 0 ? playbackTime(positionMs) : UNKNOWN} / ${UNKNOWN}`;
}

/** How far along a track a point lies, from 0 to 1. */
export function trackShare(at: number, start: number, length: number): number {
  return length > 0 ? Math.min(1, Math.max(0, (at - start) / length)) : 0;
}

/** Where a key moves a slider that stands at a share. Other keys than the arrows, Home and End move none. */
export function keyedShare(key: string, share: number, step: number): number | undefined {
  switch (key) {
    case "ArrowRight":
    case "ArrowUp":
      return Math.min(1, share + step);
    case "ArrowLeft":
    case "ArrowDown":
      return Math.max(0, share - step);
    case "Home":
      return 0;
    case "End":
      return 1;
    default:
      return undefined;
  }
}

export function playedShare(positionMs: number, lengthMs: number | undefined): number {
  return lengthMs === undefined ? 0 : trackShare(positionMs, 0, lengthMs);
}
