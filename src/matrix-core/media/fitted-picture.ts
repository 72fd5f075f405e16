import type { Metadata, Sharp } from "sharp";
import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { atOnce } from "../at-once.ts";
import type { Content } from "../matrix-event.ts";

const log = new Logger("matrix-core/media/fitted-picture");

/** The whole pictures that homeservers keep ready are at most this large. */
export const LARGE = { width: 800, height: 600 };

/**
 * What reads the kinds of pictures that messages show. The bytes decide which of them it is, whatever their sender calls
 * them; a drawing in a language of its own can take any time, so nothing reads those.
 */
const READERS = ["Jpeg", "Png", "Webp", "Nsgif", "Heif"].map((kind) => `VipsForeignLoad${kind}`);

/**
 * The most pixels of a picture that is read line by line, of one that must lie in memory, of the slowest kinds, and of one
 * that is drawn by the page as it is.
 */
const MOST_PIXELS = { lines: 120_000_000, whole: 50_000_000, slow: 16_000_000, small: 2_000_000 };
const LONGEST_SECONDS = 8;

/** They share their threads with all files that are read and written. */
const inTurn = atOnce(2);

/** Loaded when the first picture is to be drawn: it takes memory that a start should not wait for. */
async function pictures() {
  const { default: sharp } = await import("sharp");
  sharp.block({ operation: ["VipsForeignLoad"] });
  sharp.unblock({ operation: READERS });
  return sharp;
}

let library: ReturnType<typeof pictures> | undefined;

/** A picture with what it says of itself. Fails for what is none, and for one that is too large to be drawn. */
async function opened(bytes: Uint8Array): Promise<{ readonly picture: Sharp; readonly about: Metadata }> {
  library ??= pictures();
  const sharp = await library;
  const picture = sharp(bytes, { failOn: "none", limitInputPixels: MOST_PIXELS.lines });
  const about = await picture.metadata();
  const { format, isProgressive, width, height } = about;
  const isSlow = format === "gif" || format === "heif";
  const most = isSlow ? MOST_PIXELS.slow : isProgressive || format === "webp" ? MOST_PIXELS.whole : MOST_PIXELS.lines;
  if (width * height > most) throw new Error(`a ${format} picture of ${width} by ${height} is too large to be drawn`);
  return { picture, about };
}

interface FittedSize {
  readonly width: number;
  readonly height: number;
  readonly fit: "inside" | "cover";
}

/** The picture in another size; never enlarged. */
export function resized(bytes: Uint8Array, size: FittedSize): Promise<Uint8Array> {
  return inTurn(async () => drawn((await opened(bytes)).picture, size));
}

function drawn(picture: Sharp, size: FittedSize): Promise<Uint8Array> {
  return picture
    .autoOrient()
    .resize({ ...size, withoutEnlargement: true })
    .webp({ quality: 85 })
    .timeout({ seconds: LONGEST_SECONDS })
    .toBuffer();
}

/** A picture that some homeserver made small, as it is; but anybody can run one, and call anything small. */
export function madeSmall(bytes: Uint8Array, width: number, height: number): Promise<Uint8Array> {
  return inTurn(async () => {
    const { picture, about } = await opened(bytes);
    return about.width * about.height <= MOST_PIXELS.small ? bytes : drawn(picture, { width, height, fit: "inside" });
  });
}

/** A picture, resized where it is larger than asked for. One that moves stays whole. */
export function shrunk(bytes: Uint8Array, width: number, height: number): Promise<Uint8Array> {
  return inTurn(async () => {
    const { picture, about } = await opened(bytes);
    return about.format === "gif" ? bytes : drawn(picture, { width, height, fit: "inside" });
  });
}

/** The picture's type by its bytes, whatever its file is called. Fails, in words for the reader, for what nobody could see. */
export function pictureType(bytes: Uint8Array): Promise<string> {
  return inTurn(async () => {
    try {
      const { format, compression } = (await opened(bytes)).about;
      return `image/${compression === "av1" ? "avif" : format}`;
    } catch (error) {
      log.debug("a file was refused as a picture", { error });
      throw new CoreError({ kind: "Failed", message: "the file is no picture that can be shown" });
    }
  });
}

/** A picture that goes with a file, and what the message tells of it. */
interface SmallPicture {
  readonly bytes: Uint8Array;
  readonly info: Content;
}

/**
 * The small picture that goes with a large one into an encrypted room, where no homeserver can make one. None for a
 * picture that is small itself, that moves, or that can't be read.
 */
export function smallPicture(bytes: Uint8Array): Promise<SmallPicture | undefined> {
  return madeOf(bytes, ({ width, height, pages = 1 }) => pages === 1 && (width > LARGE.width || height > LARGE.height));
}

/** The picture that goes with a film: no homeserver makes one. */
export function filmPicture(bytes: Uint8Array): Promise<SmallPicture | undefined> {
  return madeOf(bytes, () => true);
}

function madeOf(bytes: Uint8Array, isNeeded: (about: Metadata) => boolean): Promise<SmallPicture | undefined> {
  return inTurn(async () => {
    try {
      const { picture, about } = await opened(bytes);
      if (!isNeeded(about)) return undefined;
      const small = await drawn(picture, { ...LARGE, fit: "inside" });
      const { width: w, height: h } = (await opened(small)).about;
      return { bytes: small, info: { mimetype: "image/webp", size: small.length, w, h } };
    } catch (error) {
      log.debug("no small picture could be made", { error });
      return undefined;
    }
  });
}
