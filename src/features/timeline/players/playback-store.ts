import { useEffect, useState } from "react";
import type { Core } from "../../../common/core/core.ts";
import { type ObjectUrls, PAGE_OBJECT_URLS } from "../../../common/core/object-urls.ts";
import { PictureStore } from "../../../common/core/pictures/picture-store.ts";
import type { ReadableStore, Remover } from "../../../common/core/readable-store.ts";
import { type TimelineState, timelineRoomOf } from "../../../common/core/timeline/timeline-state.ts";
import type { ItemId, RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { type TimelineKey, timelineKeyText } from "../../../shared/timeline-key.ts";

const logger = new Logger("features/timeline/players/playback-store");

/** What plays a row's file. */
export interface Player {
  /** Keeps the place and the file. */
  readonly pause: () => void;
  /** Lets go of the file. */
  readonly stop: () => void;
}

interface FileRequest {
  readonly key: TimelineKey;
  readonly itemId: ItemId;
}

type PlayedFile = PictureStore<FileRequest>;

/** What the rows of one timeline play their files with. */
export interface RowPlayers {
  readonly playback: PlaybackStore;
  readonly timelineKey: TimelineKey;
}

/**
 * The films and sounds that the reader plays. Each is fetched once, when it is first played, and held until its room is
 * left; one plays at a time, in the room and its thread alike.
 */
export class PlaybackStore {
  readonly #core: Pick<Core, "timelineMedia">;
  readonly #openRoom: ReadableStore<TimelineState>;
  readonly #urls: ObjectUrls;
  readonly #files = new Map<string, PlayedFile>();
  readonly #players = new Set<Player>();
  #playing: Player | undefined;
  #room: RoomId | undefined;
  /** Moved on whenever the reader plays something. */
  #wishes = 0;

  constructor(
    core: Pick<Core, "timelineMedia">,
    openRoom: ReadableStore<TimelineState>,
    urls: ObjectUrls = PAGE_OBJECT_URLS,
  ) {
    this.#core = core;
    this.#openRoom = openRoom;
    this.#urls = urls;
  }

  /** Follows which room is open. The result ends that, and everything that plays. */
  start(): () => void {
    const roomNow = (): RoomId | undefined => timelineRoomOf(this.#openRoom.snapshot());
    this.#room = roomNow();
    const unfollow = this.#openRoom.subscribe(() => {
      const room = roomNow();
      if (room === this.#room) return;
      this.#room = room;
      this.#stopAll();
    });
    return () => {
      unfollow();
      this.#stopAll();
    };
  }

  /** A row's file, the same at every ask while its room is open. Reading it fetches nothing. */
  file(request: FileRequest, mimeType?: string): PlayedFile {
    const name = nameOf(request);
    const file = this.#files.get(name) ?? new PictureStore(request, () => {}, mimeType);
    this.#files.set(name, file);
    return file;
  }

  /** Fetches the file, also anew: one that did not come or can't be played may do so the next time. */
  load(file: PlayedFile): void {
    if (file.state.kind === "Loading") return;
    file.forget(this.#urls);
    const { key, itemId } = file.request;
    file.load(
      () => this.#core.timelineMedia(key, itemId),
      this.#urls,
      () => this.#files.get(nameOf(file.request)) === file,
      (error) => logger.warn("a row's file could not be loaded", { ...key, itemId, error }),
    );
  }

  /** To be called when the reader plays something; tells whether that is still the last thing that they played. */
  wish(): () => boolean {
    this.#wishes += 1;
    const wish = this.#wishes;
    return () => wish === this.#wishes;
  }

  add(player: Player): Remover {
    this.#players.add(player);
    return () => {
      this.#players.delete(player);
      this.paused(player);
    };
  }

  /** The player plays, and the one before it pauses. */
  started(player: Player): void {
    const before = this.#playing;
    this.#playing = player;
    if (before !== player) before?.pause();
  }

  paused(player: Player): void {
    if (this.#playing === player) this.#playing = undefined;
  }

  /** The players first: they play from what is released then. */
  #stopAll(): void {
    this.#playing = undefined;
    for (const player of [...this.#players]) player.stop();
    const files = [...this.#files.values()];
    this.#files.clear();
    for (const file of files) file.forget(this.#urls);
  }
}

const nameOf = ({ key, itemId }: FileRequest): string => `${itemId} ${timelineKeyText(key)}`;

/** The page's one playback store. */
export function usePlayback(core: Core, openRoom: ReadableStore<TimelineState>): PlaybackStore {
  const [playback] = useState(() => new PlaybackStore(core, openRoom));
  useEffect(() => playback.start(), [playback]);
  return playback;
}
