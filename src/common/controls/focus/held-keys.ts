/** Keeps the keys that are pressed while a view is still to come, and gives them to whatever has the focus by then. */
export class HeldKeys {
  readonly #held: KeyboardEvent[] = [];
  readonly #take = (press: KeyboardEvent): void => {
    // An input method writes where it has begun.
    if (press.isComposing) return;
    press.preventDefault();
    press.stopImmediatePropagation();
    this.#held.push(press);
  };

  readonly hold = (): void => window.addEventListener("keydown", this.#take, { capture: true });

  /** Without Enter they are written, and nothing is sent. */
  readonly release = async (withEnter = true): Promise<void> => {
    window.removeEventListener("keydown", this.#take, { capture: true });
    for (const press of this.#held.splice(0)) {
      if (!withEnter && press.key === "Enter") continue;
      pressAgain(press);
      // What the press has changed is drawn first: after Escape the next letter goes to what lay under the view.
      await Promise.resolve();
    }
  };
}

/** The engine itself does nothing for a press that a script makes: what it would write is written here. */
function pressAgain(press: KeyboardEvent): void {
  const target = document.activeElement ?? document.body;
  const isFree = target.dispatchEvent(new KeyboardEvent("keydown", press));
  if (!isFree || press.ctrlKey || press.altKey || press.metaKey) return;
  if (press.key === "Backspace") document.execCommand("delete");
  else if (press.key === "Enter" && target instanceof HTMLInputElement) target.form?.requestSubmit();
  else if (press.key.length === 1) document.execCommand("insertText", false, press.key);
}
