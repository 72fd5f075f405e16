const names = new Intl.Collator(undefined, { sensitivity: "base", numeric: true });

/** How names are sorted, as a reader looks for them: whatever the case and the accents, numbers by their value. */
export const compareNames = (a: string, b: string): number => names.compare(a, b);

/** By code points, the same on every machine. */
export function compareTexts(a: string, b: string): number {
  return a < b ? -1 : a > b ? 1 : 0;
}
