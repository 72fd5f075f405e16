/** A value on which a slider rests. */
export interface SliderMark {
  readonly value: number;
  readonly label: string;
}

/** Where each mark stands, from 0 at the first one to 1 at the last. The marks rise. */
export function markShares(marks: readonly SliderMark[]): readonly number[] {
  const first = marks[0]?.value ?? 0;
  const length = (marks.at(-1)?.value ?? 0) - first;
  return marks.map(({ value }) => (length === 0 ? 0 : (value - first) / length));
}

/** The place of the number nearest to the target: of two as near, the first. */
function nearestIndex(numbers: readonly number[], target: number): number {
  const distances = numbers.map((number) => Math.abs(number - target));
  return Math.max(0, distances.indexOf(Math.min(...distances)));
}

/** The mark at a share of the slider's length. */
export const nearestMark = (shares: readonly number[], share: number): number => nearestIndex(shares, share);

/** The mark that stands for a setting's value. */
export const markIndexOf = (marks: readonly SliderMark[], value: number): number =>
  nearestIndex(
    marks.map((mark) => mark.value),
    value,
  );

export type StepDirection = -1 | 1;

export const steppedMark = (index: number, direction: StepDirection, count: number): number =>
  Math.max(0, Math.min(count - 1, index + direction));

const KEY_DIRECTIONS: ReadonlyMap<string, StepDirection> = new Map([
  ["ArrowLeft", -1],
  ["PageDown", -1],
  ["ArrowRight", 1],
  ["PageUp", 1],
]);

/** Where a key moves the slider. The keys that scroll the pane up and down stay the pane's. */
export const keyDirection = (key: string): StepDirection | undefined => KEY_DIRECTIONS.get(key);

/** A share as a style sheet writes it. */
export const percentage = (share: number): string => `${Math.round(share * 100_000) / 1000}%`;
