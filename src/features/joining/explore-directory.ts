import type { Core } from "../../common/core/core.ts";
import { KeyPause } from "../../common/core/key-pause.ts";
import type { ReadableStore } from "../../common/core/readable-store.ts";
import { ValueStore } from "../../common/core/value-store.ts";
import { Logger } from "../../shared/log.ts";
import {
  EXPLORE_START,
  type ExplorePages,
  mayReadNext,
  pageArrived,
  readFailed,
  readingNext,
  retried,
  startedOver,
} from "./explore-pages.ts";

const logger = new Logger("features/joining/explore-directory");

/** Reads the homeserver's public rooms page by page, anew for each search once the keys rest. */
export class ExploreDirectory implements ReadableStore<ExplorePages> {
  readonly #core: Pick<Core, "searchDirectory">;
  readonly #pages = new ValueStore(EXPLORE_START);
  readonly #pause = new KeyPause();
  /** Explore shows. */
  #isOpen = false;
  readonly subscribe = this.#pages.subscribe;
  readonly snapshot = this.#pages.snapshot;

  constructor(core: Pick<Core, "searchDirectory">) {
    this.#core = core;
  }

  start(): void {
    this.#isOpen = true;
    this.#startOver(this.snapshot().term);
  }

  /** Answers that are still out change nothing any more. */
  close(): void {
    this.#isOpen = false;
    this.#pause.stop();
  }

  search(term: string): void {
    this.#pause.restart(() => this.#startOver(term));
  }

  readonly readNext = (): void => {
    const pages = this.snapshot();
    if (mayReadNext(pages)) void this.#read(readingNext(pages));
  };

  /** Reads the page that failed once more. */
  readonly tryAgain = (): void => {
    const pages = this.snapshot();
    if (pages.problem !== undefined) void this.#read(retried(pages));
  };

  #startOver(term: string): void {
    void this.#read(startedOver(this.snapshot(), term));
  }

  /** Shows that a page is being read, and reads it. */
  async #read(asked: ExplorePages): Promise<void> {
    const { term, round, reading, next } = asked;
    this.#pages.set(asked);
    try {
      const page = await this.#core.searchDirectory(term || undefined, reading === "Next" ? next : undefined);
      if (this.#isOpen) this.#pages.set(pageArrived(this.snapshot(), round, page));
    } catch (error) {
      logger.warn("the directory could not be read", { error });
      if (this.#isOpen) this.#pages.set(readFailed(this.snapshot(), round, error));
    }
  }
}
