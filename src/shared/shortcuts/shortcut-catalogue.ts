export type Modifier = "Ctrl" | "Alt" | "Shift";

/**
 * One way of pressing a shortcut. A "Key" gesture names the key's value and holds Shift to account; a "Character"
 * gesture names what is typed, wherever the keyboard's layout has it and whether or not it needs Shift there.
 */
export type Gesture =
  | { readonly kind: "Key"; readonly key: string; readonly modifiers: readonly Modifier[] }
  | { readonly kind: "Character"; readonly character: string; readonly modifiers: readonly Modifier[] };

/** What a key press offers to the matching; a keyboard event of the page is one. */
export interface KeyPress {
  readonly key: string;
  /** The physical key, such as "KeyE". */
  readonly code: string;
  readonly ctrlKey: boolean;
  /** The command key. */
  readonly metaKey: boolean;
  readonly shiftKey: boolean;
  readonly altKey: boolean;
}

type ShortcutSection = "Messages" | "Navigation" | "Chat" | "Miscellaneous";

export interface ShortcutEntry<Section extends ShortcutSection = ShortcutSection, Id extends string = string> {
  readonly id: Id;
  readonly section: Section;
  /** "Message" acts on the focused message, "Window" anywhere in the window. */
  readonly scope: "Message" | "Window";
  /** The name that the reader sees. */
  readonly name: string;
  readonly gestures: readonly Gesture[];
  /** Whether the reader's list of shortcuts shows it. */
  readonly listed: boolean;
}

const key = (value: string, ...modifiers: readonly Modifier[]): Gesture => ({ kind: "Key", key: value, modifiers });
const character = (typed: string, ...modifiers: readonly Modifier[]): Gesture => ({
  kind: "Character",
  character: typed,
  modifiers,
});

const row = <Section extends ShortcutSection, Id extends string>(
  section: Section,
  id: Id,
  name: string,
  gesture: Gesture,
  listed = true,
): ShortcutEntry<Section, Id> => ({
  id,
  section,
  scope: section === "Messages" ? "Message" : "Window",
  name,
  gestures: [gesture],
  listed,
});

/** Every keyboard shortcut of the app, in the order of the reader's list. */
export const SHORTCUT_CATALOGUE = [
  row("Messages", "EditMessage", "Edit Message", key("e")),
  row("Messages", "DeleteMessage", "Delete Message", key("Backspace")),
  row("Messages", "PinMessage", "Pin Message", key("p")),
  row("Messages", "AddReaction", "Add Reaction", character("+")),
  row("Messages", "ReplyToMessage", "Reply", key("r")),
  row("Messages", "FocusTextArea", "Focus text area", key("Escape")),
  row("Navigation", "QuickSwitcher", "Toggle QuickSwitcher", key("k", "Ctrl")),
  row("Chat", "MarkChannelRead", "Mark channel as read", key("Escape")),
  row("Chat", "TogglePins", "Toggle pins pop-out", key("p", "Ctrl")),
  row("Chat", "ToggleInbox", "Toggle inbox pop-out", key("i", "Ctrl")),
  row("Chat", "MarkTopInboxRead", "Mark top inbox channel read", key("e", "Ctrl", "Shift")),
  row("Miscellaneous", "OpenSettings", "Open Settings", character(",", "Ctrl"), false),
  row("Miscellaneous", "KeyboardCombos", "Keyboard Combos", character("/", "Ctrl"), false),
  row("Miscellaneous", "ZoomIn", "Zoom In", character("+", "Ctrl"), false),
  row("Miscellaneous", "ZoomOut", "Zoom Out", character("-", "Ctrl"), false),
  row("Miscellaneous", "ResetZoom", "Reset Zoom", character("0", "Ctrl"), false),
] as const;

type CataloguedShortcut = (typeof SHORTCUT_CATALOGUE)[number];
export type ShortcutId = CataloguedShortcut["id"];
/** The shortcuts of the focused message. */
export type MessageShortcutId = Extract<CataloguedShortcut, { readonly section: "Messages" }>["id"];

/** The catalogue's row of an id; fails for an id that the catalogue lacks. */
export function shortcutEntry(id: string): ShortcutEntry {
  const entry = SHORTCUT_CATALOGUE.find((row) => row.id === id);
  if (entry === undefined) throw new Error(`the catalogue holds no shortcut ${id}`);
  return entry;
}

/** Whether it is a letter or a digit of another script than Latin. Every page loads this, and the pattern takes long to make. */
const isOtherScript = (key: string): boolean => /^(?!\p{ASCII}|\p{Script=Latin})[\p{L}\p{M}\p{Nd}]/u.test(key);

const PRINTED: Readonly<Record<string, string>> = { Comma: ",", Slash: "/" };

/**
 * The key's value, a letter in lower case. Where the layout types another script it is what the same key types on a
 * Latin keyboard: the letters that are printed beside the others.
 */
export function latinKeyOf({ key, code }: Pick<KeyPress, "key" | "code">): string {
  if (isOtherScript(key)) return PRINTED[code] ?? code.replace(/^(Key|Digit)/, "").toLowerCase();
  return key.length === 1 ? key.toLowerCase() : key;
}

/** Whether the press is the gesture. The command key of macOS counts as Ctrl everywhere. */
export function isGesturePressed(press: KeyPress, gesture: Gesture): boolean {
  const { modifiers } = gesture;
  if ((press.ctrlKey || press.metaKey) !== modifiers.includes("Ctrl")) return false;
  if (press.altKey !== modifiers.includes("Alt")) return false;
  if (gesture.kind === "Character") {
    return press.key === gesture.character || (!press.shiftKey && latinKeyOf(press) === gesture.character);
  }
  return press.shiftKey === modifiers.includes("Shift") && latinKeyOf(press) === gesture.key;
}

export const isShortcutPressed = (press: KeyPress, id: ShortcutId): boolean =>
  shortcutEntry(id).gestures.some((gesture) => isGesturePressed(press, gesture));
