import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { sameTimeline, type TimelineKey, timelineKeyOf, timelineKeyText } from "../../../shared/timeline-key.ts";
import type { Core } from "../core.ts";
import type { ReadableStore } from "../readable-store.ts";
import { stillIdle } from "../reader-input.ts";
import { Subscribers } from "../subscribers.ts";

const logger = new Logger("common/core/timeline/edit-store");

export interface EditingState extends TimelineKey {
  readonly kind: "Editing";
  readonly itemId: ItemId;
  /** The text that the box opens with, as markdown. */
  readonly text: string;
  /** The message's text as it was read. */
  readonly original: string;
  readonly saveFailed: boolean;
  /** Whether the box takes the keyboard and the view: not from a reader who has gone on since. */
  readonly takesFocus: boolean;
  /** Tells one opening of the box from the next. */
  readonly opened: number;
}

export type EditState =
  { readonly kind: "None" } | (TimelineKey & { readonly kind: "Starting"; readonly itemId: ItemId }) | EditingState;

/** "Dropped": another edit was started, saved or ended before the answer came. */
type EditStart = "Started" | "Failed" | "Dropped";

const NONE: EditState = { kind: "None" };

const rowOf = ({ itemId, ...key }: TimelineKey & { readonly itemId: ItemId }): string =>
  `${itemId} ${timelineKeyText(key)}`;

/** The one message that the reader edits in its place. */
export class EditStore implements ReadableStore<EditState> {
  readonly #core: Core;
  readonly #subscribers = new Subscribers();
  #state = NONE;
  /** Moved on by every start, save and end, so that a late answer changes nothing. */
  #asked = 0;
  /** What the core refused to save and the reader turned away from, until they edit its row again. */
  readonly #refused = new Map<string, string>();
  readonly subscribe = this.#subscribers.add;

  constructor(core: Core) {
    this.#core = core;
  }

  readonly snapshot = (): EditState => this.#state;

  /** Opens the edit of a row. One of another row ends without being saved, and the row's own goes on as it was typed. */
  start(key: TimelineKey, itemId: ItemId): Promise<EditStart> {
    return this.#start(key, itemId, stillIdle());
  }

  async #start({ roomId, threadRootId }: TimelineKey, itemId: ItemId, isStillIdle: () => boolean): Promise<EditStart> {
    const asked = this.#ask();
    const key = timelineKeyOf(roomId, threadRootId);
    const open = this.#state;
    if (open.kind === "Editing" && open.itemId === itemId && sameTimeline(open, key)) {
      this.#set({ ...open, opened: asked, takesFocus: isStillIdle() });
      return "Started";
    }
    this.#keepRefused();
    this.#set({ kind: "Starting", ...key, itemId });
    try {
      const text = await this.#core.editTextOf(key, itemId);
      if (asked !== this.#asked) return "Dropped";
      const row = rowOf({ ...key, itemId });
      const refused = this.#refused.get(row);
      this.#refused.delete(row);
      const opened = { opened: asked, saveFailed: refused !== undefined, takesFocus: isStillIdle() };
      this.#set({ kind: "Editing", ...key, itemId, text: refused ?? text, original: text, ...opened });
      return "Started";
    } catch (error) {
      if (asked !== this.#asked) return "Dropped";
      logger.warn("the text of a message to edit could not be read", { ...key, itemId, error });
      this.#set(NONE);
      return "Failed";
    }
  }

  /** Opens the edit of the reader's last message that can be edited. */
  async startLast(key: TimelineKey): Promise<EditStart | "NothingToEdit"> {
    const asked = this.#ask();
    const isStillIdle = stillIdle();
    try {
      const itemId = await this.#core.lastEditable(key);
      if (asked !== this.#asked) return "Dropped";
      return itemId === undefined ? "NothingToEdit" : await this.#start(key, itemId, isStillIdle);
    } catch (error) {
      logger.warn("the last editable message could not be read", { ...key, error });
      return asked === this.#asked ? "Failed" : "Dropped";
    }
  }

  /** Saves the open edit, whose box closes at once; it opens again when the core refuses. */
  async save(markdown: string): Promise<boolean> {
    const edit = this.#state;
    if (edit.kind !== "Editing") return false;
    this.end();
    const asked = this.#asked;
    const isStillIdle = stillIdle();
    const { itemId } = edit;
    const key = timelineKeyOf(edit.roomId, edit.threadRootId);
    try {
      await this.#core.editMessage(key, itemId, markdown);
      this.#refused.delete(rowOf(edit));
      return true;
    } catch (error) {
      logger.warn("an edit could not be saved", { ...key, itemId, error });
      const opened = { opened: asked, saveFailed: true, takesFocus: isStillIdle() };
      if (asked === this.#asked) this.#set({ ...edit, text: markdown, ...opened });
      else this.#refused.set(rowOf(edit), markdown);
      return false;
    }
  }

  /** Keeps what stood in a box that left the page with its message, until both are back. */
  keep(opened: number, text: string): void {
    if (this.#state.kind !== "Editing" || this.#state.opened !== opened) return;
    this.#set({ ...this.#state, text, takesFocus: false });
  }

  /** Ends the edit without saving it. */
  end(): void {
    this.#ask();
    if (this.#state.kind !== "None") this.#set(NONE);
  }

  /** The same, for an edit in that timeline only. */
  endIn(key: TimelineKey): void {
    if (this.#state.kind === "None" || !sameTimeline(this.#state, key)) return;
    this.#keepRefused();
    this.end();
  }

  #keepRefused(): void {
    const edit = this.#state;
    if (edit.kind === "Editing" && edit.saveFailed) this.#refused.set(rowOf(edit), edit.text);
  }

  #ask(): number {
    this.#asked += 1;
    return this.#asked;
  }

  #set(state: EditState): void {
    this.#state = state;
    this.#subscribers.notify();
  }
}
