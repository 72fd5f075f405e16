/*
 * Keeps one picture store for each combination of event and size while a file listing is open. A
 * store is made at the first ask and kept in a map, and both first loads and retries run through
 * the same private load, which reads from the listing. The map also decides whether a store still
 * counts, so closing works by emptying it.
 */
import type { RoomFilesListing } from "../../common/core/core.ts";
import type { ObjectUrls } from "../../common/core/object-urls.ts";
import { PictureStore, tryAgain } from "../../common/core/pictures/picture-store.ts";
import type { EventId, RoomId } from "../../shared/core-port/identifiers.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/room-files/file-pictures");

interface FilePictureRequest {
  readonly eventId: EventId;
  /** In pixels of the device. */
  readonly width: number;
  readonly height: number;
}

/**
 * The size is part of the key: event $a at 88x88 and at 176x176 are two pictures with two stores.
 */
const pictureKey = ({ eventId, width, height }: FilePictureRequest): string => `${eventId} ${width}x${height}`;

/** The pictures of an open file listing, held until it closes. */
export class FilePictures {
  readonly #listing: Pick<RoomFilesListing, "picture">;
  readonly #roomId: RoomId;
  readonly #urls: ObjectUrls;
  readonly #pictures = new Map<string, PictureStore<FilePictureRequest>>();

  constructor(listing: Pick<RoomFilesListing, "picture">, roomId: RoomId, urls: ObjectUrls) {
    this.#listing = listing;
    this.#roomId = roomId;
    this.#urls = urls;
  }

  /** A file's picture, fitted into a size: the same store at every ask. */
  picture(eventId: EventId, width: number, height: number): PictureStore<FilePictureRequest> {
    const request = { eventId, width, height };
    const key = pictureKey(request);
    const known = this.#pictures.get(key);
    if (known) return known;
    const made = new PictureStore(request, (wanted) => this.#load(wanted));
    this.#pictures.set(key, made);
    return made;
  }

  /** Asks anew for those that failed. */
  tryAgain(): void {
    tryAgain(this.#pictures.values(), this.#urls, (picture) => this.#load(picture));
  }

  close(): void {
    // The stores are copied out before the map is emptied, or there would be none left to forget.
    // Emptying comes first so that isHeld is already false for each store while it is forgotten.
    const pictures = [...this.#pictures.values()];
    this.#pictures.clear();
    for (const picture of pictures) picture.forget(this.#urls);
  }

  #load(picture: PictureStore<FilePictureRequest>): void {
    const { eventId, width, height } = picture.request;
    // Compares the store itself and not just the key, so a store from before a close does not pass
    // for a newer one under the same key.
    const isHeld = (): boolean => this.#pictures.get(pictureKey(picture.request)) === picture;
    if (!isHeld()) return;
    picture.load(
      () => this.#listing.picture(eventId, width, height),
      this.#urls,
      isHeld,
      (error) => logger.warn("a file's picture could not be loaded", { roomId: this.#roomId, eventId, error }),
    );
  }
}
