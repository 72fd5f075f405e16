import { Logger } from "../../../shared/log.ts";
import type { Core } from "../core.ts";
import type { ObjectUrls } from "../object-urls.ts";
import { followReturns, followUser, signedInUser } from "../signed-in-user.ts";
import { AskedPictures, PictureStore, tryAgain } from "./picture-store.ts";

const logger = new Logger("common/core/pictures/avatar-images");

interface AvatarRequest {
  readonly url: string;
  readonly drawnSize: number;
}

/** Beyond so many, those that no face shows any more are let go of: the page can stay open for weeks. */
const MOST_PICTURES = 500;

/** The pictures of people, rooms and spaces. They belong to the session in which they were fetched. */
export class AvatarImages {
  readonly #core: Core;
  readonly #urls: ObjectUrls;
  readonly #pictures = new Map<string, PictureStore<AvatarRequest>>();
  readonly #asked: AskedPictures<AvatarRequest>;
  readonly #stops: readonly (() => void)[];
  /** Moved on when a session's pictures end, so that what is still on its way for it is dropped. */
  #generation = 0;

  constructor(core: Core, urls: ObjectUrls) {
    this.#core = core;
    this.#urls = urls;
    this.#asked = new AskedPictures(urls, MOST_PICTURES);
    const load = (picture: PictureStore<AvatarRequest>): void => this.#load(picture);
    this.#stops = [
      followUser(core.account, () => {
        this.#forget();
        for (const picture of this.#pictures.values()) if (picture.isRead()) load(picture);
      }),
      followReturns(core.account, () => tryAgain(this.#pictures.values(), urls, load)),
    ];
  }

  /** The picture at a content address for a face of that many pixels: the same store at every ask. */
  picture(url: string, drawnSize: number): PictureStore<AvatarRequest> {
    const key = `${drawnSize} ${url}`;
    let picture = this.#pictures.get(key);
    if (!picture) {
      picture = new PictureStore({ url, drawnSize }, (wanted) => this.#load(wanted));
      this.#pictures.set(key, picture);
    }
    return picture;
  }

  /** The picture at a content address in whichever size is there already, to draw until the one asked for has come. */
  atHand(url: string): string | undefined {
    for (const picture of this.#pictures.values()) {
      const objectUrl = picture.request.url === url ? picture.snapshot() : undefined;
      if (objectUrl !== undefined) return objectUrl;
    }
    return undefined;
  }

  close(): void {
    for (const stop of this.#stops) stop();
    this.#forget();
    this.#pictures.clear();
  }

  #load(picture: PictureStore<AvatarRequest>): void {
    if (signedInUser(this.#core.account.snapshot()) === undefined) return;
    const generation = this.#generation;
    const { url, drawnSize } = picture.request;
    picture.load(
      () => this.#core.avatar(url, 2 * drawnSize), // Sharp on screens of twice the density.
      this.#urls,
      () => generation === this.#generation,
      (error) => logger.warn("an avatar could not be loaded", { url, drawnSize, error }),
    );
    this.#asked.add(picture);
  }

  #forget(): void {
    this.#generation += 1;
    for (const picture of this.#pictures.values()) this.#asked.forget(picture);
  }
}
