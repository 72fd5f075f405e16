/** The distance of names that don't hold what was typed. */
export const NO_MATCH = 3;

/** 0 when a name begins with what was typed, 1 when a later word does, 2 when it stands anywhere. */
export function nameDistance(query: string, ...names: readonly string[]): number {
  const typed = query.toLowerCase();
  if (typed === "") return 0;
  const distances = names.map((name) => {
    const lower = name.toLowerCase();
    if (!lower.includes(typed)) return NO_MATCH;
    if (lower.startsWith(typed)) return 0;
    return lower.split(/[^\p{L}\p{N}]+/u).some((word) => word.startsWith(typed)) ? 1 : 2;
  });
  return Math.min(...distances);
}
