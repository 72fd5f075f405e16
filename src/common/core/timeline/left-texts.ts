import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { withoutSent } from "../../../shared/markup/rest-behind.ts";
import { sameTimeline, type TimelineKey, timelineKeyOf, timelineKeyText } from "../../../shared/timeline-key.ts";
import type { Core } from "../core.ts";
import { followUser } from "../signed-in-user.ts";
import { ValueStore } from "../value-store.ts";

const logger = new Logger("common/core/timeline/left-texts");

/** What a box held as its reader left it. */
export interface LeftText {
  readonly text: string;
  /** What the core keeps as the timeline's draft, as far as the box knew. */
  readonly draft: string;
}

const NOTHING: LeftText = { text: "", draft: "" };

/** A box that stands in the page. */
interface StandingBox {
  readonly key: TimelineKey;
  left: () => LeftText;
  /** Puts a text behind what the box holds. */
  readonly add: (markdown: string) => void;
}

/**
 * What the reader left in the boxes of timelines. It stands there again as soon as they come back: whoever writes on at
 * once does so behind it. What was written before its timeline had opened the core gets only then, or when the app closes.
 */
export class LeftTexts {
  readonly #core: Pick<Core, "draft" | "keepDraft">;
  readonly #texts = new Map<string, LeftText & { readonly key: TimelineKey }>();
  readonly #standing = new Set<StandingBox>();
  /** By what they are for. */
  readonly #early = new Map<string, ValueStore<string>>();
  readonly #unfollow: () => void;

  constructor(core: Pick<Core, "account" | "beforeClosing" | "draft" | "keepDraft">) {
    this.#core = core;
    this.#unfollow = followUser(core.account, () => {
      this.#texts.clear();
      this.#early.clear();
    });
    core.beforeClosing(() => this.#handOver());
  }

  /** Follows a box while it stands; gives what ends that. */
  follow(key: TimelineKey, left: StandingBox["left"], add: StandingBox["add"]): () => void {
    const box = { key, left, add };
    this.#standing.add(box);
    return () => {
      this.#standing.delete(box);
      this.keep(key, box.left());
    };
  }

  /** Hands the words in a room's box on to that of another room, which opens in its place; gives whether there were any. */
  handOn(from: RoomId, to: RoomId): boolean {
    const box = this.#standingBox(timelineKeyOf(from));
    const { text } = box?.left() ?? NOTHING;
    if (!box || text === "") return false;
    this.add(timelineKeyOf(to), text);
    const { left } = box;
    box.left = () => {
      const now = left();
      // Who has stayed may have written on.
      return now.text === text ? { ...now, text: "" } : now;
    };
    return true;
  }

  keep(key: TimelineKey, { text, draft }: LeftText): void {
    if (text || draft) this.#texts.set(timelineKeyText(key), { key, text, draft });
  }

  /**
   * What is written for a person, room or place before there is a message box that takes it. That for a person outlives the
   * app's end as a draft does, and comes into the conversation with them. A room that is still to come may have a draft.
   */
  early(asked: string): ValueStore<string> {
    const known = this.#early.get(asked);
    if (known) return known;
    const words = new ValueStore("");
    this.#early.set(asked, words);
    if (/^@\S+$/.test(asked)) words.subscribe(() => void this.#keepEarly(asked, words.snapshot()));
    return words;
  }

  /** That, where anything was. */
  writtenEarly(asked: string): ValueStore<string> | undefined {
    return this.#early.get(asked);
  }

  /** Puts such words into the box that they were for. */
  deliver(words: ValueStore<string>, key: TimelineKey): void {
    const text = words.snapshot();
    words.set("");
    this.add(key, text);
  }

  /** Puts a text that was written elsewhere behind what the box holds, or what waits for it. */
  add(key: TimelineKey, markdown: string): void {
    if (markdown === "") return;
    const box = this.#standingBox(key);
    if (box) {
      box.add(markdown);
      return;
    }
    const { text, draft } = this.take(key);
    this.keep(key, { text: text ? `${text}\n${markdown}` : markdown, draft });
  }

  /** Puts a text that could not be sent before what waits for the box, which was written after it. */
  takeBack(key: TimelineKey, markdown: string): void {
    const { text, draft } = this.take(key);
    this.keep(key, { text: text ? `${markdown}\n${text}` : markdown, draft });
  }

  /** Whether words wait for a box that has left the page. */
  holds(key: TimelineKey): boolean {
    return Boolean(this.#texts.get(timelineKeyText(key))?.text);
  }

  take(key: TimelineKey): LeftText {
    const left = this.#texts.get(timelineKeyText(key));
    this.#texts.delete(timelineKeyText(key));
    return left ?? NOTHING;
  }

  /** The text has gone out with files, after its box had left the page. What else was written there waits on. */
  sent(key: TimelineKey, markdown: string): void {
    const { text, draft } = this.take(key);
    this.keep(key, { text: withoutSent(text, markdown), draft: withoutSent(draft, markdown) });
  }

  close(): void {
    this.#unfollow();
    this.#texts.clear();
  }

  #standingBox(wanted: TimelineKey): StandingBox | undefined {
    return [...this.#standing].find(({ key }) => sameTimeline(key, wanted));
  }

  async #handOver(): Promise<void> {
    const standing = [...this.#standing].map(({ key, left }) => ({ key, ...left() }));
    const early = [...this.#early]
      .filter(([asked]) => asked.startsWith("!"))
      .map(([roomId, words]) => ({ key: timelineKeyOf(roomId), text: words.snapshot(), draft: "" }));
    await Promise.all(
      [...this.#texts.values(), ...standing, ...early].map(({ key, ...left }) => this.#hand(key, left)),
    );
  }

  async #keepEarly(userId: string, text: string): Promise<void> {
    try {
      await this.#core.keepDraft({ roomId: userId }, text);
    } catch (error) {
      logger.warn("what was written for somebody could not be kept", { userId, error });
    }
  }

  /** Has the core keep what it doesn't have yet, behind a draft of which the box knew nothing. */
  async #hand(key: TimelineKey, { text, draft }: LeftText): Promise<void> {
    if (text === draft) return;
    try {
      const kept = (await this.#core.draft(key)) ?? "";
      const isKnown = kept === draft || text.startsWith(kept);
      await this.#core.keepDraft(key, isKnown ? text : `${kept}\n${text}`);
    } catch (error) {
      logger.warn("what was left in a box could not be kept", { ...key, error });
    }
  }
}
