/** One measured figure. `bar` is the most that it may be; `timed` figures are medians of nine fresh processes. */
export interface Figure {
  readonly name: string;
  readonly value: number;
  readonly unit: string;
  readonly bar?: number;
  readonly timed?: boolean;
}

/** A counted figure or a ratio that must not go above its bar. */
export function atMost(name: string, value: number, bar: number, unit = ""): Figure {
  return { name, value, bar, unit };
}

/** A time in milliseconds: measured nine times, and failed only above twice its bar. */
export function inTime(name: string, milliseconds: number, bar: number): Figure {
  return { name, value: milliseconds, bar, unit: "ms", timed: true };
}

/** The middle one of several measured values. */
export const median = (values: readonly number[]): number =>
  values.toSorted((a, b) => a - b)[values.length >> 1] ?? Number.NaN;

/** A figure without a bar, there to be read. */
export function plain(name: string, value: number, unit = ""): Figure {
  return { name, value, unit };
}
