import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import type { StatusWord } from "./status-data.ts";

const WORD = "people/status-word";

/** What the reader said of their status last: it is on the disk until the homeserver has it. */
export class KeptStatusWord {
  readonly #own: Database;
  #word: StatusWord;

  constructor(own: Database) {
    this.#own = own;
    this.#word = keptValue<StatusWord>(own, WORD) ?? {};
  }

  get now(): StatusWord {
    return this.#word;
  }

  say(news: StatusWord): void {
    this.#keep({ ...this.#word, ...news });
  }

  /** The homeserver has taken what was said. What the reader has said since stays. */
  settle({ chosen, custom }: StatusWord): void {
    const word = this.#word;
    const isCustomLeft = word.custom !== custom;
    this.#keep({
      chosen: word.chosen === chosen ? undefined : word.chosen,
      custom: isCustomLeft ? word.custom : undefined,
      before: isCustomLeft ? word.before : undefined,
    });
  }

  #keep(next: StatusWord): void {
    this.#own.durably(() => keepValue(this.#own, WORD, next.chosen || next.custom ? next : undefined));
    this.#word = next;
  }
}
