import type { ObjectUrls } from "../object-urls.ts";
import type { Listener, ReadableStore, Remover } from "../readable-store.ts";
import { Subscribers } from "../subscribers.ts";

export type PictureState = { readonly kind: "Unasked" | "Loading" | "Failed" } | LoadedPicture;

export interface LoadedPicture {
  readonly kind: "Loaded";
  readonly objectUrl: string;
  /** What lies under the URL, from which the page may not read. */
  readonly bytes: Blob;
}

const UNASKED: PictureState = { kind: "Unasked" };

/**
 * One picture or played file, shared by all its readers. It holds the bytes under an object URL from `load` until
 * `forget`; what to ask for, and how long to hold it, is its owner's business.
 */
export class PictureStore<Request> implements ReadableStore<string | undefined> {
  readonly request: Request;
  readonly #wanted: (store: PictureStore<Request>) => void;
  readonly #mimeType: string | undefined;
  readonly #subscribers = new Subscribers();
  #state = UNASKED;
  #ifFails: (() => void) | undefined;

  /** `wanted` is called whenever a reader comes. Bytes that a media element plays need their `mimeType`. */
  constructor(request: Request, wanted: (store: PictureStore<Request>) => void, mimeType?: string) {
    this.request = request;
    this.#wanted = wanted;
    this.#mimeType = mimeType;
  }

  readonly subscribe = (listener: Listener): Remover => {
    const remove = this.#subscribers.add(listener);
    this.#wanted(this);
    return remove;
  };

  /** The object URL while the bytes are there. */
  readonly snapshot = (): string | undefined => (this.#state.kind === "Loaded" ? this.#state.objectUrl : undefined);

  get state(): PictureState {
    return this.#state;
  }

  isRead(): boolean {
    return this.#subscribers.isRead;
  }

  /**
   * Asks for the bytes, unless they were asked for since the store was last forgotten. What arrives counts only while
   * the owner still holds the store.
   */
  load(
    bytes: () => Promise<Uint8Array>,
    urls: ObjectUrls,
    held: () => boolean,
    failed: (error: unknown) => void,
  ): void {
    if (this.#state.kind !== "Unasked") return;
    this.#ifFails = undefined;
    this.#set({ kind: "Loading" });
    bytes().then(
      (content) => {
        if (!held()) return;
        const options = this.#mimeType === undefined ? {} : { type: this.#mimeType };
        const blob = new Blob([content as Uint8Array<ArrayBuffer>], options);
        this.#set({ kind: "Loaded", objectUrl: urls.create(blob), bytes: blob });
      },
      (error) => {
        if (!held()) return;
        failed(error);
        const then = this.#ifFails;
        this.#ifFails = undefined;
        this.#set({ kind: "Failed" });
        then?.();
      },
    );
  }

  /** Runs once, if the bytes that are on their way don't come. */
  ifFails(then: () => void): void {
    this.#ifFails = then;
  }

  /** Lets go of the bytes and of a failure, so that the next reader asks anew. */
  forget(urls: ObjectUrls): void {
    const { state } = this;
    if (state.kind === "Unasked") return;
    if (state.kind === "Loaded") urls.revoke(state.objectUrl);
    this.#set(UNASKED);
  }

  #set(state: PictureState): void {
    this.#state = state;
    this.#subscribers.notify();
  }
}

/**
 * An LRU cache of the pictures that an owner asked for: of those that nobody reads any more, the latest keep their bytes.
 */
export class AskedPictures<Request> {
  readonly #urls: ObjectUrls;
  readonly #most: number;
  /** The latest last. */
  readonly #asked = new Set<PictureStore<Request>>();

  constructor(urls: ObjectUrls, most: number) {
    this.#urls = urls;
    this.#most = most;
  }

  /** A reader has come to it. Beyond the most pictures, those that nobody reads are let go of. */
  add(asked: PictureStore<Request>): void {
    this.#asked.delete(asked);
    this.#asked.add(asked);
    for (const picture of this.#asked) {
      if (this.#asked.size <= this.#most) return;
      if (!picture.isRead() && picture.state.kind !== "Loading") this.forget(picture);
    }
  }

  /** Whoever reads it next has it asked for anew. */
  forget(picture: PictureStore<Request>): void {
    this.#asked.delete(picture);
    picture.forget(this.#urls);
  }
}

/**
 * Lets go of the failures, and loads anew what is read. A picture that is still on its way was asked for over the lost
 * network, and may fail only later.
 */
export function tryAgain<Request>(
  pictures: Iterable<PictureStore<Request>>,
  urls: ObjectUrls,
  load: (picture: PictureStore<Request>) => void,
): void {
  for (const picture of pictures) {
    const again = (): void => {
      picture.forget(urls);
      if (picture.isRead()) load(picture);
    };
    if (picture.state.kind === "Failed") again();
    else if (picture.state.kind === "Loading") picture.ifFails(again);
  }
}
