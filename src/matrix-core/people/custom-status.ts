import type { CustomStatus, CustomStatusLimits } from "../../shared/core-port/people.ts";
import { record } from "../matrix-event.ts";
import { givenName } from "../text/given-name.ts";

/** The profile field in which clients keep a person's own words about what they do. */
export const STATUS_FIELD = "org.matrix.msc4426.status";

export const STATUS_LIMITS: CustomStatusLimits = { textBytes: 256, emojiBytes: 64 };

const EMOJI_FIRST = /^(\p{RGI_Emoji}\uFE0F?)(?:\s+|$)/v;

/** A custom status as presence carries it: one line of text, whose emoji stands first. */
export function statusLine({ emoji, text }: CustomStatus): string {
  return [emoji, text].filter((part) => part !== "").join(" ");
}

/** Reads such a line, from any client. */
export function statusOfLine(line: unknown): CustomStatus | undefined {
  const words = givenName(line)?.replace(/\s+/g, " ") ?? "";
  if (words === "") return undefined;
  const emoji = EMOJI_FIRST.exec(words);
  return { emoji: emoji?.[1] ?? "", text: cut(words.slice(emoji?.[0].length ?? 0), STATUS_LIMITS.textBytes) };
}

/** Reads the profile field, which anybody may have written. */
export function statusOfField(value: unknown): CustomStatus | undefined {
  const field = record(value);
  const emoji = cut(givenName(field?.emoji) ?? "", STATUS_LIMITS.emojiBytes);
  const words = cut(givenName(field?.text)?.replace(/\s+/g, " ") ?? "", STATUS_LIMITS.textBytes);
  return emoji === "" && words === "" ? undefined : { emoji, text: words };
}

export function isWithinLimits({ emoji, text }: CustomStatus): boolean {
  return Buffer.byteLength(emoji) <= STATUS_LIMITS.emojiBytes && Buffer.byteLength(text) <= STATUS_LIMITS.textBytes;
}

/** The longest beginning of whole characters that fits. */
function cut(words: string, bytes: number): string {
  let kept = "";
  let size = 0;
  for (const character of words) {
    size += Buffer.byteLength(character);
    if (size > bytes) break;
    kept += character;
  }
  return kept;
}
