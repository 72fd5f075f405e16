import { latinKeyOf } from "../../../shared/shortcuts/shortcut-catalogue.ts";

/** An answer that takes longer may never come, and nobody can do without their keys. */
const PATIENCE_MS = 2000;

/** Keeps what the keyboard does while a view is still to come, and gives it to whatever has the focus by then. */
export class HeldKeys {
  /** Presses, and what was pasted by some of them. */
  readonly #held: (KeyboardEvent | DataTransfer)[] = [];
  #limit: ReturnType<typeof setTimeout> | undefined;
  readonly #take = (event: KeyboardEvent | ClipboardEvent): void => {
    // An input method writes where it has begun.
    if (event instanceof KeyboardEvent && event.isComposing) return;
    event.stopImmediatePropagation();
    // Only the engine can give what such a press pastes, right after it.
    if (event instanceof KeyboardEvent && isPaste(event)) return;
    event.preventDefault();
    if (event instanceof KeyboardEvent) this.#held.push(event);
    else if (event.clipboardData) this.#held.push(copyOf(event.clipboardData));
  };

  readonly hold = (): void => {
    for (const kind of ["keydown", "paste"] as const) window.addEventListener(kind, this.#take, { capture: true });
  };

  /** Holds the keys while a press waits for what it acts on. */
  readonly holdForAnswer = (): void => {
    this.hold();
    clearTimeout(this.#limit);
    this.#limit = setTimeout(() => void this.release(), PATIENCE_MS);
  };

  /** Without Enter they are written, and nothing is sent. */
  readonly release = async (withEnter = true): Promise<void> => {
    clearTimeout(this.#limit);
    for (const kind of ["keydown", "paste"] as const) window.removeEventListener(kind, this.#take, { capture: true });
    for (const held of this.#held.splice(0)) {
      if (held instanceof DataTransfer) pasteAgain(held);
      else if (withEnter || held.key !== "Enter") pressAgain(held);
      // What the press has changed is drawn first: after Escape the next letter goes to what lay under the view.
      await Promise.resolve();
    }
  };
}

const isPaste = (press: KeyboardEvent): boolean =>
  ((press.ctrlKey || press.metaKey) && !press.altKey && latinKeyOf(press) === "v") ||
  (press.shiftKey && press.key === "Insert");

/** What an event of the engine's gives can be read only as long as that is told. */
function copyOf(given: DataTransfer): DataTransfer {
  const copy = new DataTransfer();
  for (const type of given.types) if (type !== "Files") copy.setData(type, given.getData(type));
  for (const file of given.files) copy.items.add(file);
  return copy;
}

/** Where the caret goes with a key, and how far: alone, and with Ctrl. */
const MOVES: Readonly<Record<string, readonly [direction: string, by: string, byWithCtrl: string]>> = {
  ArrowLeft: ["left", "character", "word"],
  ArrowRight: ["right", "character", "word"],
  ArrowUp: ["backward", "line", "paragraph"],
  ArrowDown: ["forward", "line", "paragraph"],
  Home: ["backward", "lineboundary", "documentboundary"],
  End: ["forward", "lineboundary", "documentboundary"],
};

/** The engine itself does nothing for an event that a script makes: what it would do to a text is done here. */
function pressAgain(press: KeyboardEvent): void {
  const target = document.activeElement ?? document.body;
  const isFree = target.dispatchEvent(new KeyboardEvent("keydown", press));
  if (!isFree || press.altKey || press.metaKey) return;
  const [direction, by, byWithCtrl] = MOVES[press.key] ?? [];
  if (direction) {
    document.getSelection()?.modify(press.shiftKey ? "extend" : "move", direction, press.ctrlKey ? byWithCtrl : by);
  } else if (press.ctrlKey) return;
  else if (press.key === "Backspace") document.execCommand("delete");
  else if (press.key === "Delete") document.execCommand("forwardDelete");
  else if (press.key === "Enter" && target instanceof HTMLInputElement) target.form?.requestSubmit();
  else if (press.key.length === 1) {
    // The message box takes the focus for a letter that nothing else has a use for.
    target.dispatchEvent(new KeyboardEvent("keypress", press));
    document.execCommand("insertText", false, press.key);
  }
}

function pasteAgain(clipboardData: DataTransfer): void {
  const target = document.activeElement ?? document.body;
  const isFree = target.dispatchEvent(
    new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true, composed: true }),
  );
  if (isFree) document.execCommand("insertText", false, clipboardData.getData("text/plain"));
}
