import { Logger } from "../../../shared/log.ts";
import { KNOWN_LAYOUTS, type KnownLayout } from "./known-layouts.ts";

const logger = new Logger("common/controls/shortcuts/key-layout");

/** A character and the physical key that types it. */
interface LayoutKey {
  /** The key's name on the engine's standard keyboard, such as "KeyE". */
  readonly code: string;
  readonly shift: boolean;
  readonly character: string;
}

/** What the keys of the reader's keyboard type, as far as it is known. */
export interface KeyLayout {
  readonly keys: readonly LayoutKey[];
}

export const UNKNOWN_LAYOUT: KeyLayout = { keys: [] };

/** What each key types without Shift, by the key's code. */
type LayoutMap = ReadonlyMap<string, string>;

/** What tells the layout: the engine's keyboard, which not every engine has. */
interface KeyboardSource {
  getLayoutMap(): Promise<LayoutMap>;
}

export const browserKeyboard = (): KeyboardSource | undefined =>
  (navigator as { readonly keyboard?: KeyboardSource }).keyboard;

const knownLayoutOf = (map: LayoutMap): KnownLayout | undefined =>
  KNOWN_LAYOUTS.find(({ recognisedBy }) =>
    Object.entries(recognisedBy).every(([code, character]) => map.get(code) === character),
  );

/** The engine tells nothing of the keys with Shift: those come from the layout, if it is a known one. */
export function layoutFromLayoutMap(map: LayoutMap): KeyLayout {
  const shifted = Object.entries(knownLayoutOf(map)?.shifted ?? {}).filter(([code]) => map.has(code));
  return {
    keys: [
      ...Array.from(map, ([code, character]) => ({ code, shift: false, character })),
      ...shifted.map(([code, character]) => ({ code, shift: true, character })),
    ],
  };
}

/** Never fails: a layout that can't be read is an unknown one. */
export async function readKeyLayout(keyboard: KeyboardSource | undefined): Promise<KeyLayout> {
  if (!keyboard) return UNKNOWN_LAYOUT;
  try {
    return layoutFromLayoutMap(await keyboard.getLayoutMap());
  } catch (error) {
    logger.warn("the keyboard layout could not be read", { error });
    return UNKNOWN_LAYOUT;
  }
}

/** The key that types the character, without Shift where there is one. */
export function keyOfCharacter({ keys }: KeyLayout, character: string): LayoutKey | undefined {
  const typing = keys.filter((key) => key.character === character);
  return typing.find(({ shift }) => !shift) ?? typing[0];
}

/** What is printed on the key. */
export const unshiftedCharacterOf = ({ keys }: KeyLayout, code: string): string | undefined =>
  keys.find((key) => key.code === code && !key.shift)?.character;
