const UNITS = ["KB", "MB", "GB", "TB"] as const;

/** From here on a value would be written as 1024.0 of its unit. */
const NEXT_UNIT_FROM = 1023.95;

/** A number of bytes as people read it, as in 12 B, 1.5 KB or 2.0 MB. */
export function readableSize(bytes: number): string {
  if (bytes < 1024) return `${Math.max(0, Math.round(bytes))} B`;
  let value = bytes / 1024;
  let unit = 0;
  while (value >= NEXT_UNIT_FROM && unit < UNITS.length - 1) {
    value /= 1024;
    unit += 1;
  }
  return `${value.toFixed(1)} ${UNITS[unit]}`;
}
