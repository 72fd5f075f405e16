import { CoreError } from "../../../shared/core-error.ts";
import type { ItemId, RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { type TimelineKey, timelineKeyText } from "../../../shared/timeline-key.ts";
import type { Core } from "../core.ts";
import type { ObjectUrls } from "../object-urls.ts";
import { followReturns, followUser, signedInUser } from "../signed-in-user.ts";
import { ROOMS_KEPT, withLatest } from "../timeline/recent-rooms.ts";
import { timelineRoomOf } from "../timeline/timeline-state.ts";
import type { TimelineStore } from "../timeline/timeline-store.ts";
import { AskedPictures, PictureStore, tryAgain } from "./picture-store.ts";

const logger = new Logger("common/core/pictures/timeline-pictures");

interface TimelinePictureRequest {
  readonly key: TimelineKey;
  readonly itemId: ItemId;
  /** The link in the row whose page's picture is meant, and not the row's own: an edit may put another one there. */
  readonly link?: string;
  /** In pixels of the device. */
  readonly width: number;
  readonly height: number;
}

type TimelinePicture = PictureStore<TimelinePictureRequest>;
type Pictures = Map<string, TimelinePicture>;

/** Beyond so many, those that no row shows any more are let go of: a room can stay open for days. */
const MOST_PICTURES = 200;

function pictureKey({ key, itemId, link = "", width, height }: TimelinePictureRequest): string {
  return `${width}x${height} ${itemId} ${timelineKeyText(key)} ${link}`;
}

/** The pictures of messages, kept for the open room and the rooms left last before it. */
export class TimelinePictures {
  readonly #core: Core;
  readonly #urls: ObjectUrls;
  readonly #rooms = new Map<RoomId, Pictures>();
  readonly #asked: AskedPictures<TimelinePictureRequest>;
  /** The open room first. */
  #recent: readonly RoomId[] = [];
  readonly #stops: readonly (() => void)[];

  constructor(core: Core, timeline: TimelineStore, urls: ObjectUrls) {
    this.#core = core;
    this.#urls = urls;
    this.#asked = new AskedPictures(urls, MOST_PICTURES);
    const follow = (): void => this.#open(timelineRoomOf(timeline.snapshot()));
    this.#stops = [
      followUser(core.account, () => this.#dropAll()),
      followReturns(core.account, () => {
        for (const roomId of this.#rooms.keys()) this.#tryAgain(roomId);
      }),
      timeline.subscribe(follow),
    ];
    follow();
  }

  /** A row's picture, fitted into a size: the same store at every ask while its room is kept. */
  picture(key: TimelineKey, itemId: ItemId, width: number, height: number): TimelinePicture {
    return this.#store({ key, itemId, width, height });
  }

  /** The picture of the page that a row's link leads to: the same store at every ask while its room is kept. */
  linkPicture(key: TimelineKey, itemId: ItemId, link: string, width: number, height: number): TimelinePicture {
    return this.#store({ key, itemId, link, width, height });
  }

  close(): void {
    for (const stop of this.#stops) stop();
    this.#dropAll();
  }

  #store(request: TimelinePictureRequest): TimelinePicture {
    const { roomId } = request.key;
    const pictures = this.#rooms.get(roomId) ?? (new Map() as Pictures);
    this.#rooms.set(roomId, pictures);
    const name = pictureKey(request);
    const store = pictures.get(name) ?? new PictureStore(request, (wanted) => this.#load(wanted));
    pictures.set(name, store);
    return store;
  }

  #load(store: TimelinePicture): void {
    if (signedInUser(this.#core.account.snapshot()) === undefined) return;
    const { key, itemId, link, width, height } = store.request;
    const ask = link === undefined ? this.#core.timelinePicture : this.#core.linkPicture;
    store.load(
      () => ask(key, itemId, width, height),
      this.#urls,
      () => this.#rooms.get(key.roomId)?.get(pictureKey(store.request)) === store,
      (error) => {
        // A film need not carry a picture, and a room that was left gives none until the reader is back.
        const isMissing = error instanceof CoreError && error.kind === "NotFound";
        if (isMissing || key.roomId !== this.#recent[0]) return;
        logger.warn("a picture of the timeline could not be loaded", { ...key, itemId, error });
      },
    );
    this.#asked.add(store);
  }

  #open(roomId: RoomId | undefined): void {
    if (roomId === undefined || roomId === this.#recent[0]) return;
    const { kept, dropped } = withLatest(this.#recent, roomId, ROOMS_KEPT + 1);
    this.#recent = kept;
    for (const room of dropped) this.#drop(room);
    // What was asked for just as the reader left the room was refused, as it would be before the core hears of the opening.
    queueMicrotask(() => this.#tryAgain(roomId));
  }

  #tryAgain(roomId: RoomId): void {
    tryAgain(this.#rooms.get(roomId)?.values() ?? [], this.#urls, (picture) => this.#load(picture));
  }

  #drop(roomId: RoomId): void {
    const pictures = this.#rooms.get(roomId);
    this.#rooms.delete(roomId);
    for (const picture of pictures?.values() ?? []) this.#asked.forget(picture);
  }

  #dropAll(): void {
    this.#recent = [];
    for (const roomId of [...this.#rooms.keys()]) this.#drop(roomId);
  }
}
