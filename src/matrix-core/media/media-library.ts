import { createHash, randomUUID } from "node:crypto";
import { rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { type Content, number, record, text } from "../matrix-event.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { decryptFile } from "./attachment-cipher.ts";
import { MediaCache } from "./media-cache.ts";

const log = new Logger("matrix-core/media/media-library");

/** Where a file lies, with what opens it when it is encrypted. */
export interface FileSource {
  readonly address: string;
  readonly key: Content | undefined;
}

/** The sizes that homeservers keep ready: a square one, and whole pictures up to this size. */
const SMALL_SQUARE = 96;
const LARGE = { width: 800, height: 600 };

/** Loads pictures and files, in the size in which they are shown. */
export class MediaLibrary {
  readonly #context: SessionContext;
  readonly #cache: MediaCache;

  constructor(context: SessionContext) {
    this.#context = context;
    this.#cache = new MediaCache(context);
  }

  /** A file as its sender sent it. */
  whole(source: FileSource): Promise<Uint8Array> {
    const { address, key } = source;
    return this.#cache.get(nameOf(source), "whole", async () => {
      const bytes = await this.#context.homeserver.mediaFile(address, { signal: this.#context.closing });
      return key ? decryptFile(bytes, key) : bytes;
    });
  }

  /** The picture of a message, no larger than asked for. A GIF comes whole, since it is to move. */
  picture(content: Content, width: number, height: number): Promise<Uint8Array> {
    const info = record(content.info) ?? {};
    const isPicture = content.msgtype === "m.image" || content.msgtype === undefined;
    const source = isPicture ? fileOf(content) : thumbnailOf(info);
    if (!source) throw new CoreError({ kind: "NotFound", message: "the message carries no picture" });
    if (info.mimetype === "image/gif" && isPicture) return this.whole(source);
    return this.fitted(smallest(source, info, width, height), width, height);
  }

  /** A picture fitted into a size; never enlarged. */
  fitted(source: FileSource, width: number, height: number): Promise<Uint8Array> {
    return this.#cache.get(nameOf(source), `${width}x${height}`, async () => {
      if (!source.key && width <= LARGE.width && height <= LARGE.height) {
        const ready = await this.#thumbnail(source.address, { width, height, method: "scale" });
        if (ready) return ready;
      }
      return shrunk(await this.whole(source), width, height);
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
      const bytes = ready ?? (await this.whole({ address, key: undefined }));
      return resized(bytes, { width: size, height: size, fit: "cover" });
    });
  }

  /** Nothing when the homeserver can't make a small picture of this one. */
  async #thumbnail(
    address: string,
    size: { width: number; height: number; method: "crop" | "scale" },
  ): Promise<Uint8Array | undefined> {
    try {
      return await this.#context.homeserver.mediaThumbnail(address, size, { signal: this.#context.closing });
    } catch (error) {
      if (error instanceof HomeserverError && !error.mayPass && error.kind !== "NotFound") return undefined;
      throw error;
    }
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

/** A picture no larger than asked for. One that moves stays whole. */
export async function shrunk(bytes: Uint8Array, width: number, height: number): Promise<Uint8Array> {
  const isGif = Buffer.from(bytes.subarray(0, 4)).toString("latin1") === "GIF8";
  return isGif ? bytes : resized(bytes, { width, height, fit: "inside" });
}

/**
 * The small picture that goes with a large one into an encrypted room, where no homeserver can make one. None for a
 * picture that is small itself, that moves, or that can't be read.
 */
export async function smallPicture(
  bytes: Uint8Array,
): Promise<{ readonly bytes: Uint8Array; readonly info: Content } | undefined> {
  try {
    const { default: sharp } = await import("sharp");
    const { width, height, pages = 1 } = await sharp(bytes).metadata();
    if (pages > 1 || (width <= LARGE.width && height <= LARGE.height)) return undefined;
    const small = await resized(bytes, { ...LARGE, fit: "inside" });
    const { width: w, height: h } = await sharp(small).metadata();
    return { bytes: small, info: { mimetype: "image/webp", size: small.length, w, h } };
  } catch (error) {
    log.debug("no small picture could be made", { error });
    return undefined;
  }
}

async function resized(
  bytes: Uint8Array,
  size: { readonly width: number; readonly height: number; readonly fit: "inside" | "cover" },
): Promise<Uint8Array> {
  // Loaded when the first picture is to be drawn: it takes memory that a start should not wait for.
  const { default: sharp } = await import("sharp");
  return sharp(bytes, { failOn: "none" })
    .autoOrient()
    .resize({ ...size, withoutEnlargement: true })
    .webp({ quality: 85 })
    .toBuffer();
}

/** Writes a file whole or not at all: a failure leaves what was there before. */
export async function writeWhole(path: string, bytes: Uint8Array): Promise<void> {
  const beside = join(dirname(path), `.talvero-${randomUUID()}.part`);
  try {
    await writeFile(beside, bytes, { flush: true });
    await rename(beside, path);
  } catch (error) {
    await rm(beside, { force: true });
    throw error;
  }
}
