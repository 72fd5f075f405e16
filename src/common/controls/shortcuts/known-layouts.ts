/** Characters by the physical keys that type them, such as "KeyE". */
type KeyCharacters = Readonly<Record<string, string>>;

/** A keyboard layout that the page can tell from others, with what the engine doesn't say of it. */
export interface KnownLayout {
  readonly name: string;
  /** What its keys type without Shift, for just so many keys that no other layout has them all. */
  readonly recognisedBy: KeyCharacters;
  /** What its keys type with Shift. */
  readonly shifted: KeyCharacters;
}

const DIGIT_KEYS = ["1", "2", "3", "4", "5", "6", "7", "8", "9", "0"].map((digit) => `Digit${digit}`);

/** The ten characters of the row of digits, parted by blanks. */
function digitRow(row: string): KeyCharacters {
  const characters = row.split(" ");
  return Object.fromEntries(DIGIT_KEYS.map((code, index) => [code, characters[index] ?? ""]));
}

/** The layouts in the order in which they are tried. */
export const KNOWN_LAYOUTS: readonly KnownLayout[] = [
  {
    name: "German",
    recognisedBy: { KeyY: "z", KeyZ: "y", Slash: "-", BracketRight: "+", Backslash: "#" },
    shifted: {
      ...digitRow('! " § $ % & / ( ) ='),
      ...{ Minus: "?", Equal: "`", BracketRight: "*", Backslash: "'", Comma: ";", Period: ":", Slash: "_" },
      ...{ Backquote: "°", IntlBackslash: ">" },
    },
  },
  {
    name: "US",
    recognisedBy: { KeyY: "y", Slash: "/", Equal: "=", Backslash: "\\", Quote: "'", Backquote: "`" },
    shifted: {
      ...digitRow("! @ # $ % ^ & * ( )"),
      ...{ Minus: "_", Equal: "+", BracketLeft: "{", BracketRight: "}", Backslash: "|", Semicolon: ":", Quote: '"' },
      ...{ Comma: "<", Period: ">", Slash: "?", Backquote: "~" },
    },
  },
  {
    name: "UK",
    recognisedBy: { KeyY: "y", Slash: "/", Equal: "=", Backslash: "#", Quote: "'", IntlBackslash: "\\" },
    shifted: {
      ...digitRow('! " £ $ % ^ & * ( )'),
      ...{ Minus: "_", Equal: "+", BracketLeft: "{", BracketRight: "}", Backslash: "~", Semicolon: ":", Quote: "@" },
      ...{ Comma: "<", Period: ">", Slash: "?", Backquote: "¬", IntlBackslash: "|" },
    },
  },
  {
    name: "French",
    recognisedBy: { KeyQ: "a", KeyA: "q", KeyM: ",", Slash: "!", Digit1: "&" },
    shifted: {
      ...digitRow("1 2 3 4 5 6 7 8 9 0"),
      ...{ Minus: "°", Equal: "+", BracketLeft: "¨", BracketRight: "¤", Backslash: "µ", Quote: "%", KeyM: "?" },
      ...{ Comma: ".", Period: "/", Slash: "§", IntlBackslash: ">" },
    },
  },
];
