import type { ComposerFile } from "../../../shared/core-port/composing.ts";
import { Listeners } from "../../../shared/listeners.ts";
import { type TimelineKey, timelineKeyText } from "../../../shared/timeline-key.ts";
import type { Core } from "../core.ts";
import type { ObjectUrls } from "../object-urls.ts";
import type { ReadableStore } from "../readable-store.ts";
import { followUser } from "../signed-in-user.ts";
import { Subscribers } from "../subscribers.ts";

/** Why a file can't be sent as it is. Sizes are in bytes. */
export type FileRefusal =
  { readonly kind: "TooLarge"; readonly size: number; readonly limit: number } | { readonly kind: "NotSent" };

/** A file that waits in a composer's box, from when it is chosen on: it may still be being read. */
export interface StagedTile {
  /** Unique for the page's life, in the order of staging. */
  readonly id: number;
  readonly name: string;
  /** What will be sent. Where this fails, the tile leaves the box. */
  readonly file: Promise<ComposerFile>;
  /** The object URL of the file's picture. */
  readonly preview?: string;
  readonly refusal?: FileRefusal;
}

interface StagedEntry {
  readonly name: string;
  readonly reading: Promise<ReadFile>;
}

export interface ReadFile {
  readonly file: ComposerFile;
  /** The bytes of a picture to preview. */
  readonly picture?: Blob;
}

/** The tile with the refusal, or without any; a tile that had none stays the same. */
function withRefusal(tile: StagedTile, refusal: FileRefusal | undefined): StagedTile {
  if (refusal !== undefined) return { ...tile, refusal };
  if (tile.refusal === undefined) return tile;
  const { refusal: _, ...rest } = tile;
  return rest;
}

type Boxes = ReadonlyMap<string, readonly StagedTile[]>;

/** The files that wait in the composer boxes, by the text of their timeline's key. */
export class StagedFilesStore implements ReadableStore<Boxes> {
  readonly #urls: ObjectUrls;
  readonly #subscribers = new Subscribers();
  #boxes: Boxes = new Map();
  readonly #sending = new Map<string, Promise<void>>();
  readonly #followers = new Listeners<[box: string, caption: string]>();
  #nextId = 1;
  readonly #unfollow: () => void;
  readonly subscribe = this.#subscribers.add;

  constructor(core: Pick<Core, "account" | "beforeClosing">, urls: ObjectUrls) {
    this.#urls = urls;
    this.#unfollow = followUser(core.account, () => this.#dropAll());
    // The core has no files but those that it was given, and they may still be read.
    core.beforeClosing(async () => void (await Promise.allSettled(this.#sending.values())));
  }

  readonly snapshot = (): Boxes => this.#boxes;

  tilesOf(key: TimelineKey): readonly StagedTile[] {
    return this.#boxes.get(timelineKeyText(key)) ?? [];
  }

  /** Adds files behind those that wait in the timeline's box. */
  stage(key: TimelineKey, files: readonly StagedEntry[]): void {
    if (files.length === 0) return;
    const added = files.map(({ name, reading }): StagedTile => {
      const id = this.#nextId++;
      reading.then(
        ({ picture }) => picture && this.#preview(key, id, picture),
        () => this.remove(key, id),
      );
      const file = reading.then((read) => read.file);
      file.catch(() => undefined);
      return { id, name, file };
    });
    this.#put(key, [...this.tilesOf(key), ...added]);
  }

  /** Takes a deleted or sent file out of the box. */
  remove(key: TimelineKey, id: number): void {
    const tiles = this.tilesOf(key);
    const removed = tiles.filter((tile) => tile.id === id);
    if (removed.length === 0) return;
    this.#release(removed);
    this.#put(
      key,
      tiles.filter((tile) => tile.id !== id),
    );
  }

  /** Marks the waiting files with their refusals, by tile id. A file that is not among them loses its own. */
  refuse(key: TimelineKey, refusals: ReadonlyMap<number, FileRefusal>): void {
    this.#put(
      key,
      this.tilesOf(key).map((tile) => withRefusal(tile, refusals.get(tile.id))),
    );
  }

  /**
   * Runs the sending of a timeline's files, unless it runs already. The box may be another one by then: the reader left
   * the room and came back.
   */
  async sendOnce(key: TimelineKey, send: () => Promise<void>): Promise<void> {
    const box = timelineKeyText(key);
    if (this.#sending.has(box)) return;
    const sending = send();
    this.#sending.set(box, sending);
    try {
      await sending;
    } finally {
      this.#sending.delete(box);
    }
  }

  /** Hears of the texts that went out with files from a timeline's box, also from the one that stood there before. */
  followSent(key: TimelineKey, onSent: (caption: string) => void): () => void {
    const followed = timelineKeyText(key);
    const follower = (box: string, caption: string): void => {
      if (box === followed) onSent(caption);
    };
    return this.#followers.add(follower);
  }

  sent(key: TimelineKey, caption: string): void {
    this.#followers.tell(timelineKeyText(key), caption);
  }

  close(): void {
    this.#unfollow();
    this.#dropAll();
  }

  #preview(key: TimelineKey, id: number, picture: Blob): void {
    const tiles = this.tilesOf(key);
    if (!tiles.some((tile) => tile.id === id)) return;
    const preview = this.#urls.create(picture);
    this.#put(
      key,
      tiles.map((tile) => (tile.id === id ? { ...tile, preview } : tile)),
    );
  }

  #release(tiles: readonly StagedTile[]): void {
    for (const { preview } of tiles) if (preview !== undefined) this.#urls.revoke(preview);
  }

  #put(key: TimelineKey, tiles: readonly StagedTile[]): void {
    const boxes = new Map(this.#boxes);
    if (tiles.length > 0) boxes.set(timelineKeyText(key), tiles);
    else if (!boxes.delete(timelineKeyText(key))) return;
    this.#boxes = boxes;
    this.#subscribers.notify();
  }

  #dropAll(): void {
    if (this.#boxes.size === 0) return;
    for (const tiles of this.#boxes.values()) this.#release(tiles);
    this.#boxes = new Map();
    this.#subscribers.notify();
  }
}
