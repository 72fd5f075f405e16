import { Logger } from "../../shared/log.ts";
import { type Content, record } from "../matrix-event.ts";
import type { Questions } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";

const log = new Logger("matrix-core/timeline/linked-pages");

/** So many pages are kept, so that a room shows its links at once when its reader comes back. */
const MOST_PAGES = 300;

/** What the homeserver knows of the pages that messages link to. */
export class LinkedPages {
  readonly #homeserver: Pick<Questions, "linkPreview">;
  readonly #pages = new Map<string, Promise<Content | undefined>>();

  constructor(homeserver: Pick<Questions, "linkPreview">) {
    this.#homeserver = homeserver;
  }

  /** What a page was like about the time when a message linked to it; nothing where the homeserver can't say. */
  about(link: string, time: number): Promise<Content | undefined> {
    const page = this.#pages.get(link) ?? this.#ask(link, time);
    // The latest ones are the last.
    this.#pages.delete(link);
    this.#pages.set(link, page);
    const [oldest] = this.#pages.keys();
    if (this.#pages.size > MOST_PAGES && oldest !== undefined) this.#pages.delete(oldest);
    return page;
  }

  async #ask(link: string, time: number): Promise<Content | undefined> {
    try {
      return record(await this.#homeserver.linkPreview(link, time));
    } catch (error) {
      if (error instanceof HomeserverError && error.mayPass) {
        this.#pages.delete(link);
        throw error;
      }
      log.debug("the homeserver has no preview of a link", { error });
      return undefined;
    }
  }
}
