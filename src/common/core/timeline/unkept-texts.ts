import type { Account } from "../../../shared/core-port/account.ts";
import { withoutSent } from "../../../shared/markup/rest-behind.ts";
import { type TimelineKey, timelineKeyText } from "../../../shared/timeline-key.ts";
import type { ReadableStore } from "../readable-store.ts";
import { followUser } from "../signed-in-user.ts";

/**
 * What the reader wrote in the boxes of timelines that they left before these had opened, when the core keeps no draft
 * yet, or before it could not be sent. Each text waits for its box to come back.
 */
export class UnkeptTexts {
  readonly #texts = new Map<string, string>();
  readonly #unfollow: () => void;

  constructor(account: ReadableStore<Account>) {
    this.#unfollow = followUser(account, () => this.#texts.clear());
  }

  keep(key: TimelineKey, markdown: string): void {
    this.#texts.set(timelineKeyText(key), markdown);
  }

  take(key: TimelineKey): string | undefined {
    const text = this.#texts.get(timelineKeyText(key));
    this.#texts.delete(timelineKeyText(key));
    return text;
  }

  /** The text has gone out with files, after its box had left the page. What else was written there waits on. */
  sent(key: TimelineKey, markdown: string): void {
    const rest = withoutSent(this.take(key) ?? "", markdown);
    if (rest) this.keep(key, rest);
  }

  close(): void {
    this.#unfollow();
    this.#texts.clear();
  }
}
