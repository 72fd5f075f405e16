import type { CustomStatus, CustomStatusLimits } from "../../shared/core-port/people.ts";

/** What the reader is told of a status that is too long. */
interface ShownLimits {
  /** The text's length beside the most that it may have; only while it is too long. */
  readonly count: string | undefined;
  readonly emojiTooLong: boolean;
  readonly overLimits: boolean;
}

/** While the limits are not known nothing counts as too long: the core judges. */
export const NO_LIMITS: ShownLimits = { count: undefined, emojiTooLong: false, overLimits: false };

const trimmedBytes = (text: string): number => new TextEncoder().encode(text.trim()).length;

export function statusLimitsOf(typed: CustomStatus, { textBytes, emojiBytes }: CustomStatusLimits): ShownLimits {
  const bytes = trimmedBytes(typed.text);
  const textTooLong = bytes > textBytes;
  const emojiTooLong = trimmedBytes(typed.emoji) > emojiBytes;
  return {
    count: textTooLong ? `${bytes} / ${textBytes}` : undefined,
    emojiTooLong,
    overLimits: textTooLong || emojiTooLong,
  };
}

/** What is saved of a typed status; none when only blanks are left. */
export function savedStatusOf(typed: CustomStatus): CustomStatus | undefined {
  const [emoji, text] = [typed.emoji.trim(), typed.text.trim()];
  return emoji === "" && text === "" ? undefined : { emoji, text };
}
