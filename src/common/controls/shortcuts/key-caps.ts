import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import type { Gesture, Modifier } from "../../../shared/shortcuts/shortcut-catalogue.ts";
import { type KeyLayout, keyOfCharacter, unshiftedCharacterOf } from "./key-layout.ts";

/** What is printed on the keys that type no character. */
const NAMED_KEYS: Readonly<Record<string, string>> = {
  Escape: "ESC",
  Enter: "ENTER",
  Backspace: "BACKSPACE",
  Tab: "TAB",
  " ": "SPACE",
  Delete: "DELETE",
  Home: "HOME",
  End: "END",
  PageUp: "PAGE UP",
  PageDown: "PAGE DOWN",
  ArrowUp: "↑",
  ArrowDown: "↓",
  ArrowLeft: "←",
  ArrowRight: "→",
};

const MODIFIER_ORDER: readonly Modifier[] = ["Ctrl", "Alt", "Shift"];

const MODIFIER_CAPS: Readonly<Record<Modifier, string>> = { Ctrl: "CTRL", Alt: "ALT", Shift: "SHIFT" };
const MAC_MODIFIER_CAPS: Readonly<Record<Modifier, string>> = { Ctrl: "CMD", Alt: "OPTION", Shift: "SHIFT" };

const modifierCap = (modifier: Modifier, platform: DesktopPlatform): string =>
  (platform === "macOS" ? MAC_MODIFIER_CAPS : MODIFIER_CAPS)[modifier];

/** The key to press for the gesture, by what is printed on it, and the modifiers to hold. */
function capsParts(gesture: Gesture, layout: KeyLayout): { readonly modifiers: readonly Modifier[]; cap: string } {
  const { modifiers } = gesture;
  if (gesture.kind === "Key") return { modifiers, cap: NAMED_KEYS[gesture.key] ?? gesture.key.toUpperCase() };
  const stroke = keyOfCharacter(layout, gesture.character);
  const printed = stroke && unshiftedCharacterOf(layout, stroke.code);
  if (printed === undefined) return { modifiers, cap: gesture.character };
  return { modifiers: stroke?.shift ? [...modifiers, "Shift"] : modifiers, cap: printed.toUpperCase() };
}

/** What is printed on the keys of a gesture, on the reader's keyboard: the modifiers first. */
export function keyCapsOf(gesture: Gesture, layout: KeyLayout, platform: DesktopPlatform): readonly string[] {
  const { modifiers, cap } = capsParts(gesture, layout);
  const held = MODIFIER_ORDER.filter((modifier) => modifiers.includes(modifier));
  return [...held.map((modifier) => modifierCap(modifier, platform)), cap];
}
