import type { Editor } from "@tiptap/core";
import { type Gesture, isGesturePressed, type KeyPress } from "../../../shared/shortcuts/shortcut-catalogue.ts";
import { HeldKeys } from "../focus/held-keys.ts";
import { openTypedFence } from "./code-block-node.ts";
import type { Completion } from "./completion.ts";
import { completionInsert, insertCompletion } from "./completion-insert.ts";

/** What a key press means to the field. A key that it passes goes to the page without the editor having seen it. */
type EditorKeyKind =
  "Submit" | "NewLine" | "Complete" | "Previous" | "Next" | "CloseCard" | "Refuse" | "Pass" | undefined;

const refused = (key: string, ...modifiers: Gesture["modifiers"]): Gesture => ({ kind: "Key", key, modifiers });

/** The framework's own gestures for formats. They do nothing here, so that the window's shortcuts keep their keys. */
const REFUSED: readonly Gesture[] = [
  refused("i", "Ctrl"),
  refused("e", "Ctrl"),
  refused("s", "Ctrl", "Shift"),
  refused("b", "Ctrl", "Shift"),
  refused("c", "Ctrl", "Alt"),
];

type EditorKeyPress = KeyPress & Pick<KeyboardEvent, "isComposing">;

function editorKeyKind(press: EditorKeyPress, isCardOpen: boolean): EditorKeyKind {
  if (press.isComposing) return undefined;
  if (press.ctrlKey || press.metaKey) {
    return REFUSED.some((gesture) => isGesturePressed(press, gesture)) ? "Refuse" : undefined;
  }
  if (press.altKey) return undefined;
  if (press.shiftKey) return press.key === "Enter" ? "NewLine" : undefined;
  switch (press.key) {
    case "Enter":
      return isCardOpen ? "Complete" : "Submit";
    case "Tab":
      return isCardOpen ? "Complete" : undefined;
    case "ArrowUp":
      return isCardOpen ? "Previous" : undefined;
    case "ArrowDown":
      return isCardOpen ? "Next" : undefined;
    case "Escape":
      return isCardOpen ? "CloseCard" : "Pass";
    default:
      return undefined;
  }
}

/** Whether the editor is to leave a press alone altogether. */
export const passesKey =
  (completion: Completion) =>
  (press: KeyboardEvent): boolean =>
    editorKeyKind(press, completion.snapshot() !== undefined) === "Pass";

/** Acts on a press before the framework does; gives whether it is done with. */
export function keyHandler(editor: Editor, completion: Completion, submit: () => void) {
  const keys = new HeldKeys();
  return (press: KeyboardEvent): boolean => {
    const kind = editorKeyKind(press, completion.snapshot() !== undefined);
    // A key that is still held acts once: after its pick it must neither pick again nor send.
    if (press.repeat && (kind === "Submit" || kind === "Complete")) return true;
    let chosen: Promise<void> | undefined;
    switch (kind) {
      case "Submit":
        submit();
        break;
      case "NewLine":
        startLine(editor);
        break;
      case "Complete":
        chosen = completion.choose(
          (trigger, row) => insertCompletion(editor, trigger, completionInsert(row)),
          press.key === "Enter" ? submit : undefined,
        );
        if (chosen) {
          // What is typed right after it belongs behind it.
          keys.holdForAnswer();
          void chosen.then(() => keys.release());
        }
        break;
      case "Previous":
        completion.move(-1);
        break;
      case "Next":
        completion.move(1);
        break;
      case "CloseCard":
        press.stopPropagation();
        completion.close();
        break;
      case "Refuse":
      case "Pass":
      case undefined:
        break;
    }
    return kind !== undefined && kind !== "Pass";
  };
}

/** Into the code that a typed fence opens; a line break in code; out of a quote from its empty line; else a new line. */
const startLine = (editor: Editor): boolean =>
  openTypedFence(editor) ||
  editor.commands.first(({ commands: tried }) => [
    () => tried.newlineInCode(),
    () => tried.createParagraphNear(),
    () => tried.liftEmptyBlock(),
    () => tried.splitBlock(),
  ]);

/** Puts the row that the reader pressed into the text. */
export function pickRow(editor: Editor, completion: Completion, index: number): void {
  const open = completion.snapshot();
  const row = open?.rows[index];
  if (open && row) insertCompletion(editor, open.trigger, completionInsert(row));
}
