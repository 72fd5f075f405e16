import type { CompletionRow } from "../../../shared/core-port/composing.ts";
import { Logger } from "../../../shared/log.ts";
import type { ReadableStore } from "../../core/readable-store.ts";
import { Subscribers } from "../../core/subscribers.ts";
import type { CompletionSource } from "./completion-source.ts";
import { type CompletionTrigger, sameTrigger, stretchOf } from "./completion-trigger.ts";
import { movedSelection } from "./completion-words.ts";

const logger = new Logger("common/controls/editor/completion");

interface Answer {
  /** The number of the asking that it answers. */
  readonly asked: number;
  readonly stretch: string;
  readonly rows: readonly CompletionRow[];
}

/** What the completion card shows. */
interface OpenCompletion {
  readonly trigger: CompletionTrigger;
  readonly rows: readonly CompletionRow[];
  /** The index of the lit row. */
  readonly selected: number;
}

type PickRow = (trigger: CompletionTrigger, row: CompletionRow) => void;

interface WaitingPick {
  readonly pick: PickRow;
  /** What the key means where nothing can be picked. */
  readonly otherwise: (() => void) | undefined;
  /** Told once it has been picked, or never will be. */
  readonly settled: () => void;
}

/**
 * The completion card (autocomplete) of one field. While the reader types on within a stretch, the rows of the last
 * answer stay until the next one comes; the keyboard picks from rows of the present query only.
 */
export class Completion implements ReadableStore<OpenCompletion | undefined> {
  readonly #subscribers = new Subscribers();
  readonly subscribe = this.#subscribers.add;
  #source: CompletionSource;
  #trigger: CompletionTrigger | undefined;
  #asked = 0;
  /** Whether the last asking failed: its rows will never come. */
  #hasFailed = false;
  #answer: Answer | undefined;
  #selected = 0;
  #dismissed: string | undefined;
  /** A pick that came before its rows. */
  #waiting: WaitingPick | undefined;
  #open: OpenCompletion | undefined;

  readonly snapshot = (): OpenCompletion | undefined => this.#open;

  constructor(source: CompletionSource) {
    this.#source = source;
  }

  /** Takes the rows from another source from now on. */
  readFrom(source: CompletionSource): void {
    if (source === this.#source) return;
    this.#source = source;
    void this.#ask();
  }

  /** Follows what is typed at the caret; none ends the card. */
  follow(trigger: CompletionTrigger | undefined): void {
    if (sameTrigger(trigger, this.#trigger)) return;
    this.#trigger = trigger;
    void this.#ask();
  }

  /** Lights another row; past the last comes the first. */
  move(step: number): void {
    if (this.#open) this.light(movedSelection(this.#open.selected, this.#open.rows.length, step));
  }

  /** Lights the row of an index, the one under the pointer for instance. */
  light(index: number): void {
    if (index === this.#selected) return;
    this.#selected = index;
    this.#show();
  }

  /** Shuts the card for as long as the reader types in this stretch. */
  close(): void {
    if (!this.#trigger) return;
    this.#endWaiting();
    this.#dismissed = stretchOf(this.#trigger);
    this.#show();
  }

  /** For a field that begins with another text: what was shut in the last one may open again. */
  startAfresh(): void {
    this.#dismissed = undefined;
  }

  /**
   * Picks the lit row, or the first one of the present query's rows as soon as they come; `otherwise` runs if none do. Gives
   * what to wait for before anything else is typed.
   */
  choose(pick: PickRow, otherwise?: () => void): Promise<void> | undefined {
    if (!this.#open) return undefined;
    const { trigger, rows, selected } = this.#open;
    const row = rows[selected];
    if (this.#answer?.asked === this.#asked) {
      if (row) pick(trigger, row);
      return undefined;
    }
    if (this.#hasFailed) void this.#ask();
    this.#endWaiting();
    const { promise, resolve } = Promise.withResolvers<void>();
    this.#waiting = { pick, otherwise, settled: resolve };
    return promise;
  }

  #endWaiting(): WaitingPick | undefined {
    const waiting = this.#waiting;
    this.#waiting = undefined;
    waiting?.settled();
    return waiting;
  }

  /** Each asking replaces the one before, whose answer is dropped. */
  async #ask(): Promise<void> {
    this.#asked += 1;
    this.#hasFailed = false;
    this.#endWaiting();
    this.#show();
    const asked = this.#asked;
    const trigger = this.#trigger;
    if (!trigger) return;
    const { kind, query } = trigger;
    try {
      const rows = await this.#source(kind, query);
      if (asked !== this.#asked) return;
      this.#take(trigger, rows);
    } catch (error) {
      logger.warn("the completion card's rows could not be read", { kind, error });
      if (asked !== this.#asked) return;
      this.#hasFailed = true;
      this.#endWaiting();
    }
  }

  #take(trigger: CompletionTrigger, rows: readonly CompletionRow[]): void {
    const waiting = this.#endWaiting();
    this.#answer = { asked: this.#asked, stretch: stretchOf(trigger), rows };
    this.#selected = 0;
    this.#show();
    const [first] = rows;
    if (first) waiting?.pick(trigger, first);
    else waiting?.otherwise?.();
  }

  #show(): void {
    const trigger = this.#trigger;
    const answer = this.#answer;
    const stretch = trigger && stretchOf(trigger);
    const isShown = answer && answer.stretch === stretch && stretch !== this.#dismissed && answer.rows.length > 0;
    if (!isShown && !this.#open) return;
    this.#open = trigger && isShown ? { trigger, rows: answer.rows, selected: this.#selected } : undefined;
    this.#subscribers.notify();
  }
}
