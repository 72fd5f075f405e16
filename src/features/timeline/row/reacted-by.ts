import { nameInSentence } from "../../../common/controls/name-in-sentence.ts";

/** How many people are named; the others are counted. */
const NAMED = 3;

/** Who made a reaction, in words. The list of names may be shorter than the count. */
export function reactedByText(names: readonly string[], count: number): string {
  const named = names.slice(0, NAMED).map(nameInSentence);
  const others = Math.max(count, names.length) - named.length;
  if (named.length === 0) return `reacted by ${others} ${others === 1 ? "person" : "people"}`;
  if (others > 0) return `reacted by ${named.join(", ")} and ${others} ${others === 1 ? "other" : "others"}`;
  const last = named.pop();
  return `reacted by ${named.length > 0 ? `${named.join(", ")} and ` : ""}${last}`;
}
