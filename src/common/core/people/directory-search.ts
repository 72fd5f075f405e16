import type { PersonFace } from "../../../shared/core-port/people.ts";
import { KeyPause } from "../key-pause.ts";

interface DirectoryListener {
  readonly found: (term: string, people: readonly PersonFace[]) => void;
  readonly failed: (error: unknown) => void;
}

/** Searches the homeserver's people for what the reader types, once the keys rest. Only the latest term is answered. */
export class DirectorySearch {
  readonly #ask: (term: string) => Promise<readonly PersonFace[]>;
  readonly #listener: DirectoryListener;
  readonly #pause = new KeyPause();
  #isClosed = false;
  /** Moves on with every term, so that the answers to earlier ones are dropped. */
  #generation = 0;

  constructor(ask: (term: string) => Promise<readonly PersonFace[]>, listener: DirectoryListener) {
    this.#ask = ask;
    this.#listener = listener;
  }

  type(term: string): void {
    this.#generation += 1;
    this.#pause.stop();
    const wanted = term.trim();
    if (this.#isClosed || wanted === "") return;
    const generation = this.#generation;
    this.#pause.restart(() => void this.#lookUp(wanted, generation));
  }

  close(): void {
    this.#isClosed = true;
    this.#generation += 1;
    this.#pause.stop();
  }

  async #lookUp(term: string, generation: number): Promise<void> {
    try {
      const people = await this.#ask(term);
      if (generation === this.#generation) this.#listener.found(term, people);
    } catch (error) {
      if (generation === this.#generation) this.#listener.failed(error);
    }
  }
}
