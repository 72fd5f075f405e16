/** The words as a sentence lists them: one, "one and two", "one, two and three". */
export function wordListOf(words: readonly string[]): string {
  const last = words.at(-1) ?? "";
  return words.length < 2 ? last : `${words.slice(0, -1).join(", ")} and ${last}`;
}
