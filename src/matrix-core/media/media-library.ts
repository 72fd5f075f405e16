import { createHash } from "node:crypto";
import { CoreError } from "../../shared/core-error.ts";
import { atOnce } from "../at-once.ts";
import { type Content, number, record, text } from "../matrix-event.ts";
import type { Homeserver } from "../session/homeserver.ts";
import { HomeserverError, whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { askAgain } from "../session/wait-after.ts";
import { decryptFile } from "./attachment-cipher.ts";
import { LARGE, madeSmall, resized, shrunk } from "./fitted-picture.ts";
import { MediaCache } from "./media-cache.ts";

/** Where a file lies, with what opens it when it is encrypted. */
interface FileSource {
  readonly address: string;
  readonly key: Content | undefined;
}

/** The square pictures that homeservers keep ready. */
const SMALL_SQUARE = 96;

/** What a picture may weigh that is only to be drawn, and one that the homeserver made small. */
const PICTURE_BYTES = 24 * 1024 * 1024;
const SMALL_BYTES = 4 * 1024 * 1024;
/** A slow line brings a file in the end. One of which nothing comes for so long has failed. */
const SILENCE_LIMIT_MS = 60_000;
/** After this silence a picture gives its place to the next one, and is tried again beside the others. */
const HESITATION_MS = 4000;
/** Whole pictures that are loaded at a time, and lie in memory. */
const READ_AT_ONCE = 3;
/** Of those that hesitated most bring nothing, and only hold up the few that are slow. */
const HESITANT_AT_ONCE = 20;
const TRIES = 3;

/** Loads files, and pictures as thumbnails in the size in which they are shown. */
export class MediaLibrary {
  readonly #context: SessionContext;
  readonly #cache: MediaCache;
  readonly #inTurn = atOnce(READ_AT_ONCE);
  readonly #hesitant = atOnce(HESITANT_AT_ONCE);

  constructor(context: SessionContext) {
    this.#context = context;
    this.#cache = new MediaCache(context);
  }

  /** A file as its sender sent it; fails for one with more bytes than `most`. */
  whole(source: FileSource, most?: number): Promise<Uint8Array> {
    return this.#whole(this.#context.homeserver, source, most === undefined ? {} : { most });
  }

  #whole(
    homeserver: Pick<Homeserver, "mediaFile">,
    source: FileSource,
    limits: { readonly most?: number; readonly timeoutMs?: number },
  ): Promise<Uint8Array> {
    const { address, key } = source;
    const load = async (): Promise<Uint8Array> => {
      const bytes = await homeserver.mediaFile(address, {
        signal: this.#context.closing,
        timeoutMs: SILENCE_LIMIT_MS,
        ...limits,
      });
      return key ? decryptFile(bytes, key) : bytes;
    };
    return this.#cache.get(nameOf(source), "whole", load, limits.most);
  }

  /** Draws a picture that no homeserver made small. A message can call anything a picture, of any size. */
  async #drawn(source: FileSource, draw: (bytes: Uint8Array) => Promise<Uint8Array>): Promise<Uint8Array> {
    const { background } = this.#context.homeserver;
    const drawnWithin = (timeoutMs: number) => async () =>
      draw(await this.#shown(() => this.#whole(background, source, { most: PICTURE_BYTES, timeoutMs })));
    try {
      return await this.#inTurn(drawnWithin(HESITATION_MS));
    } catch (error) {
      const hesitates = error instanceof HomeserverError && error.kind === "Network" && !this.#context.closing.aborted;
      if (!hesitates) throw error;
      return this.#hesitant(drawnWithin(SILENCE_LIMIT_MS));
    }
  }

  /** The picture of a message, no larger than asked for. A GIF comes whole, since it is to move. */
  picture(content: Content, width: number, height: number): Promise<Uint8Array> {
    const info = record(content.info) ?? {};
    const isPicture = content.msgtype === "m.image" || content.msgtype === undefined;
    const source = isPicture ? fileOf(content) : thumbnailOf(info);
    if (!source) throw new CoreError({ kind: "NotFound", message: "the message carries no picture" });
    if (info.mimetype === "image/gif" && isPicture) return this.#drawn(source, (bytes) => shrunk(bytes, width, height));
    return this.fitted(smallest(source, info, width, height), width, height);
  }

  /** A picture fitted into a size; never enlarged. */
  fitted(source: FileSource, width: number, height: number): Promise<Uint8Array> {
    return this.#cache.get(nameOf(source), `${width}x${height}`, async () => {
      if (!source.key && width <= LARGE.width && height <= LARGE.height) {
        const ready = await this.#thumbnail(source.address, { width, height, method: "scale" });
        if (ready) return madeSmall(ready, width, height);
      }
      return this.#drawn(source, (bytes) => shrunk(bytes, width, height));
    });
  }

  /** A square picture of a person, room or space. */
  avatar(address: string, size: number): Promise<Uint8Array> {
    return this.#cache.get(address, `square ${size}`, async () => {
      const ready = await this.#thumbnail(
        address,
        size <= SMALL_SQUARE
          ? { width: SMALL_SQUARE, height: SMALL_SQUARE, method: "crop" }
          : { ...LARGE, method: "scale" },
      );
      const draw = (bytes: Uint8Array) => resized(bytes, { width: size, height: size, fit: "cover" });
      return ready ? draw(ready) : this.#drawn({ address, key: undefined }, draw);
    });
  }

  /** Lets go of what is kept of a message's file and picture. */
  async drop(content: Content): Promise<void> {
    for (const source of [fileOf(content), thumbnailOf(record(content.info) ?? {})]) {
      if (source) await this.#cache.drop(nameOf(source));
    }
  }

  /** Whoever looks at a room has not asked for its pictures: those come when they can, and nobody is told to wait. */
  #shown(load: () => Promise<Uint8Array>): Promise<Uint8Array> {
    return askAgain(load, { tries: TRIES, closing: this.#context.closing });
  }

  /** Nothing when the homeserver can't make a small picture of this one. */
  #thumbnail(
    address: string,
    size: { width: number; height: number; method: "crop" | "scale" },
  ): Promise<Uint8Array | undefined> {
    const { homeserver, closing: signal } = this.#context;
    const limits = { signal, timeoutMs: SILENCE_LIMIT_MS, most: SMALL_BYTES };
    // Some homeservers say of a small picture that they didn't make what they say of a file that is gone.
    const orNothing = whereRefusedForGood(() => undefined);
    return this.#shown(() => homeserver.background.mediaThumbnail(address, size, limits)).catch(orNothing);
  }
}

/**
 * What the file is kept under. An encrypted one was checked against its key's hash, so it is kept for that key alone: who
 * names the same address without a key, or with another one, must not decide what others see there.
 */
function nameOf({ address, key }: FileSource): string {
  return key ? `${address} ${createHash("sha256").update(JSON.stringify(key)).digest("base64url")}` : address;
}

/** The file that a message carries. */
export function fileOf(content: Content): FileSource | undefined {
  return sourceOf(content.url, content.file);
}

function thumbnailOf(info: Content): FileSource | undefined {
  return sourceOf(info.thumbnail_url, info.thumbnail_file);
}

function sourceOf(url: unknown, file: unknown): FileSource | undefined {
  const key = record(file);
  const address = text(key?.url) ?? text(url);
  return address?.startsWith("mxc://") ? { address, key } : undefined;
}

/** An encrypted picture comes with a small one of its sender's making, which will do when it is large enough. */
function smallest(source: FileSource, info: Content, width: number, height: number): FileSource {
  const small = source.key ? thumbnailOf(info) : undefined;
  const { w, h } = record(info.thumbnail_info) ?? {};
  const isEnough = (number(w) ?? 0) >= width || (number(h) ?? 0) >= height;
  return small && isEnough ? small : source;
}
