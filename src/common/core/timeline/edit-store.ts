import { CoreError } from "../../../shared/core-error.ts";
import type { ItemId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { sameTimeline, type TimelineKey, timelineKeyOf, timelineKeyText } from "../../../shared/timeline-key.ts";
import type { Core } from "../core.ts";
import type { ReadableStore } from "../readable-store.ts";
import { stillIdle, stillUnpressed } from "../reader-input.ts";
import { followUser } from "../signed-in-user.ts";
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
  /** Why, by the kind of the failure. */
  readonly failure: string | undefined;
  /** Whether the box takes the keyboard and the view: not from a reader who has gone on since. */
  readonly takesFocus: boolean;
  /** Tells one opening of the box from the next. */
  readonly opened: number;
}

export type EditState =
  { readonly kind: "None" } | (TimelineKey & { readonly kind: "Starting"; readonly itemId: ItemId }) | EditingState;

/** "Dropped": another edit was started, saved or ended before the answer came. */
type EditStart = "Started" | "Failed" | "Dropped";

/** The failure of an edit whose message another device has edited meanwhile. */
export const EDITED_SINCE = "EditedSince";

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
  /** The edits that the reader turned away from, by their rows. Each goes on when its row is edited again. */
  readonly #left = new Map<string, EditingState>();
  readonly #unfollow: () => void;
  readonly subscribe = this.#subscribers.add;

  constructor(core: Core) {
    this.#core = core;
    this.#unfollow = followUser(core.account, () => this.#left.clear());
  }

  readonly snapshot = (): EditState => this.#state;

  /**
   * Opens the edit of a row as it was typed, if there was one. That of another row ends without being saved. Whoever starts
   * an edit holds the keys until it has.
   */
  start(key: TimelineKey, itemId: ItemId): Promise<EditStart> {
    return this.#start(key, itemId, stillUnpressed());
  }

  async #start({ roomId, threadRootId }: TimelineKey, itemId: ItemId, isStillThere: () => boolean): Promise<EditStart> {
    const asked = this.#ask();
    const key = timelineKeyOf(roomId, threadRootId);
    const open = this.#state;
    if (open.kind === "Editing" && open.itemId === itemId && sameTimeline(open, key)) {
      this.#set({ ...open, opened: asked, takesFocus: isStillThere() });
      return "Started";
    }
    this.#leave();
    this.#set({ kind: "Starting", ...key, itemId });
    try {
      const text = await this.#core.editTextOf(key, itemId);
      if (asked !== this.#asked) return "Dropped";
      const row = rowOf({ ...key, itemId });
      const left = this.#left.get(row);
      this.#left.delete(row);
      const isEditedSince = left !== undefined && left.original !== text;
      const from =
        left && left.text !== left.original
          ? { ...left, ...(isEditedSince && { saveFailed: true, failure: EDITED_SINCE }) }
          : { text, saveFailed: false, failure: undefined };
      const opened = { ...from, original: text, opened: asked, takesFocus: isStillThere() };
      this.#set({ ...opened, kind: "Editing", ...key, itemId });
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
    const isStillThere = stillUnpressed();
    try {
      const itemId = await this.#core.lastEditable(key);
      if (asked !== this.#asked) return "Dropped";
      return itemId === undefined ? "NothingToEdit" : await this.#start(key, itemId, isStillThere);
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
    const row = rowOf(edit);
    /** The reader may have edited the row again, and turned away, before the answer came. */
    const leftSince = (): EditingState | undefined => {
      const left = this.#left.get(row);
      return left && left.opened > asked ? left : undefined;
    };
    try {
      await this.#core.editMessage(key, itemId, markdown, edit.original);
      if (!leftSince()) this.#left.delete(row);
      return true;
    } catch (error) {
      logger.warn("an edit could not be saved", { ...key, itemId, error });
      const failed = { saveFailed: true, failure: error instanceof CoreError ? error.kind : undefined };
      // The next save is for whoever has seen what the other device has written.
      const original = failed.failure === EDITED_SINCE ? await this.#textNow(edit) : edit.original;
      const refused = { ...edit, text: markdown, original, ...failed, opened: asked, takesFocus: isStillIdle() };
      const open = this.#state;
      if (asked === this.#asked) this.#set(refused);
      else this.#left.set(row, { ...refused, ...leftSince(), original, ...failed });
      // Opened again meanwhile, it began with what was not saved after all.
      if (open.kind === "Editing" && rowOf(open) === row) this.#set({ ...open, original });
      return false;
    }
  }

  /** Keeps what stood in a box that left the page, until it is back. */
  keep(opened: number, text: string): void {
    const open = this.#state;
    if (open.kind === "Editing" && open.opened === opened) this.#set({ ...open, text, takesFocus: false });
    for (const [row, left] of this.#left) if (left.opened === opened) this.#left.set(row, { ...left, text });
  }

  /** Ends the edit without saving it. */
  end(): void {
    this.#ask();
    if (this.#state.kind !== "None") this.#set(NONE);
  }

  /** Ends the edit without saving it, if it is in that timeline. */
  endIn(key: TimelineKey): void {
    if (this.#state.kind === "None" || !sameTimeline(this.#state, key)) return;
    this.#leave();
    this.end();
  }

  close(): void {
    this.#unfollow();
    this.#left.clear();
  }

  async #textNow({ roomId, threadRootId, itemId, original }: EditingState): Promise<string> {
    return this.#core.editTextOf(timelineKeyOf(roomId, threadRootId), itemId).catch(() => original);
  }

  #leave(): void {
    if (this.#state.kind === "Editing") this.#left.set(rowOf(this.#state), this.#state);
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
