/** Ends every line that tells of something under way. */
export const ELLIPSIS = "…";

export function downloadLineOf(percent: number): string {
  return `Downloading update${ELLIPSIS} ${percent} %`;
}
