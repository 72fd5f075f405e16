import { Logger } from "../../shared/log.ts";
import { type Content, record } from "../matrix-event.ts";
import type { Questions } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";

const log = new Logger("matrix-core/timeline/linked-pages");

/** So many pages are kept, so that a room shows its links at once when its reader comes back. */
const MOST_PAGES = 300;

/**
 * Gives what tells what a page was like about the time when a message linked to it; nothing where the homeserver can't say.
 */
export function linkedPages(homeserver: Pick<Questions, "linkPreview">) {
  const pages = new Map<string, Promise<Content | undefined>>();
  /** Many homeservers look at no pages. */
  let isOffered = true;

  const ask = async (link: string, time: number): Promise<Content | undefined> => {
    try {
      return record(await homeserver.linkPreview(link, time));
    } catch (error) {
      const kind = error instanceof HomeserverError ? error.kind : undefined;
      if (kind === "NotOffered") isOffered = false;
      // Another server is the page's own: the homeserver has waited long enough for it.
      if (error instanceof HomeserverError && error.mayPass && kind !== "OtherServer") {
        pages.delete(link);
        throw error;
      }
      log.debug("the homeserver has no preview of a link", { error });
      return undefined;
    }
  };

  return async (link: string, time: number): Promise<Content | undefined> => {
    if (!isOffered) return undefined;
    const page = pages.get(link) ?? ask(link, time);
    // The latest ones are the last.
    pages.delete(link);
    pages.set(link, page);
    const [oldest] = pages.keys();
    if (pages.size > MOST_PAGES && oldest !== undefined) pages.delete(oldest);
    return page;
  };
}
