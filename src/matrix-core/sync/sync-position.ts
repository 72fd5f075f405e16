import { isEmpty, type SyncAnswer } from "../session/answers.ts";

/** From where the homeserver is asked for what is new. */
export class SyncPosition {
  readonly #stored: () => string | undefined;
  /** Where an answer that brought nothing led to. That is not written down: from where it began the same would come. */
  #ahead: string | undefined;
  /** The homeserver doesn't know the position any more: it tells the whole account anew. */
  #isForgotten = false;

  /** `stored` gives the one that stands in the store. */
  constructor(stored: () => string | undefined) {
    this.#stored = stored;
  }

  /** None where the whole account is asked for. */
  get since(): string | undefined {
    return this.#isForgotten ? undefined : (this.#ahead ?? this.#stored());
  }

  /** The answer is in the store. */
  goOn(answer: SyncAnswer): void {
    this.#ahead = isEmpty(answer) ? answer.next_batch : undefined;
    this.#isForgotten = false;
  }

  /** The homeserver refused the last request; gives whether the position may be why, and the whole account is asked for. */
  forget(): boolean {
    if (this.since === undefined) return false;
    this.#isForgotten = true;
    return true;
  }
}
