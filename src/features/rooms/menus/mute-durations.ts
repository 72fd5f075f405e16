const MINUTE_MS = 60_000;

/** How long a room can be muted, in the menu's order; the last has no end. */
export const DURATIONS = [
  { duration: "FifteenMinutes", label: "For 15 Minutes", lengthMs: 15 * MINUTE_MS },
  { duration: "OneHour", label: "For 1 Hour", lengthMs: 60 * MINUTE_MS },
  { duration: "ThreeHours", label: "For 3 Hours", lengthMs: 180 * MINUTE_MS },
  { duration: "EightHours", label: "For 8 Hours", lengthMs: 480 * MINUTE_MS },
  { duration: "TwentyFourHours", label: "For 24 Hours", lengthMs: 1440 * MINUTE_MS },
  { duration: "Forever", label: "Until I turn it back on", lengthMs: undefined },
] as const;

export type MuteDuration = (typeof DURATIONS)[number]["duration"];

/** When a mute ends that begins now, in milliseconds since the epoch; nothing for one without an end. */
export function muteEndOf(duration: MuteDuration, nowMs: number): number | undefined {
  const lengthMs = DURATIONS.find((one) => one.duration === duration)?.lengthMs;
  return lengthMs === undefined ? undefined : nowMs + lengthMs;
}
