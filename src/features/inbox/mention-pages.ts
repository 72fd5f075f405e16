import type { OnPage } from "../../common/core/page-records.ts";
import type { MentionsPage } from "../../shared/core-port/reading.ts";

export type PageOfMentions = OnPage<MentionsPage>;

/** What has been read with another page after it. A mention that the page repeats keeps its first place. */
export function withPage(shown: PageOfMentions | undefined, page: PageOfMentions): PageOfMentions {
  const before = shown?.mentions ?? [];
  const known = new Set(before.map(({ eventId }) => eventId));
  return { ...page, mentions: [...before, ...page.mentions.filter(({ eventId }) => !known.has(eventId))] };
}
