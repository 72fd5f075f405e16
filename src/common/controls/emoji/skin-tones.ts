/*
 * Gives each skin tone a name for labels and a hand to show. Both tables are Records over
 * SkinTone, so a new tone fails to compile until it has an entry in each.
 */
import type { SkinTone } from "../../../shared/core-port/emoji.ts";

export const SKIN_TONE_NAMES: Readonly<Record<SkinTone, string>> = {
  Default: "Default skin tone",
  Light: "Light skin tone",
  MediumLight: "Medium-light skin tone",
  Medium: "Medium skin tone",
  MediumDark: "Medium-dark skin tone",
  Dark: "Dark skin tone",
};

const RAISED_HAND = "\u{270B}";

const MODIFIERS: Readonly<Record<SkinTone, string>> = {
  Default: "",
  Light: "\u{1F3FB}",
  MediumLight: "\u{1F3FC}",
  Medium: "\u{1F3FD}",
  MediumDark: "\u{1F3FE}",
  Dark: "\u{1F3FF}",
};

/** The hand that stands for a skin tone. */
export function toneHand(tone: SkinTone): string {
  // The modifier has to follow the hand directly: U+270B and then U+1F3FD are drawn as one hand in
  // the medium tone.
  return RAISED_HAND + MODIFIERS[tone];
}
