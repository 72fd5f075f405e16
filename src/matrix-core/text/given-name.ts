import { text } from "../matrix-event.ts";
import { drawableText } from "./drawable.ts";

const VISIBLE = /[^\s\p{Default_Ignorable_Code_Point}]/u;

/**
 * The name that somebody gave to a person, a room or a file, fit to stand in a sentence; none when nothing of it can be
 * seen. Every name that leaves the core goes through here. Letters that run from right to left stay as they are.
 */
export function givenName(name: unknown): string | undefined {
  const shown = drawableText(text(name) ?? "")
    .trim()
    .replace(/\s*[\n\v\f\r\x85\u2028\u2029]\s*/g, " ");
  return VISIBLE.test(shown) ? shown : undefined;
}
