const HELD_MS = 1000;
const FADE_MS = 1500;

/** Lights up one row after a jump: the row's item carries `data-jump`, first "Held" and then "Fading". */
export class JumpHighlight {
  #item: Element | undefined;
  #timer: ReturnType<typeof setTimeout> | undefined;

  show(item: Element): void {
    this.stop();
    this.#item = item;
    item.setAttribute("data-jump", "Held");
    this.#timer = setTimeout(() => {
      item.setAttribute("data-jump", "Fading");
      this.#timer = setTimeout(() => this.stop(), FADE_MS);
    }, HELD_MS);
  }

  stop(): void {
    clearTimeout(this.#timer);
    this.#item?.removeAttribute("data-jump");
    this.#item = undefined;
  }
}
