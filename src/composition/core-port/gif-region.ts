/** The region that a language tag names, such as "US" for "en-US"; empty when it names none. */
export function gifRegionOf(languageTag: string): string {
  const pieces = languageTag.split(/[-_]/).slice(1, 3);
  return pieces.find((piece) => /^[a-z]{2}$/i.test(piece)) ?? "";
}
