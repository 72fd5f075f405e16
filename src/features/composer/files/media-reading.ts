import { PAGE_OBJECT_URLS } from "../../../common/core/object-urls.ts";
import { fitted, type PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import type { ComposerFile } from "../../../shared/core-port/composing.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/composer/files/media-reading");

export type PlayableKind = "Video" | "Sound";

/** What a video or sound tells of itself. */
export type MediaReading = Pick<ComposerFile, "durationMs" | "width" | "height" | "picture">;

/** What is known once an element has its metadata. A sound has no size, and a stream no length. */
export function readingOf(
  element: Pick<HTMLMediaElement, "duration"> & Partial<Pick<HTMLVideoElement, "videoWidth" | "videoHeight">>,
): MediaReading {
  const { duration, videoWidth: width = 0, videoHeight: height = 0 } = element;
  return {
    ...(Number.isFinite(duration) && { durationMs: Math.round(duration * 1000) }),
    ...(width > 0 && height > 0 && { width, height }),
  };
}

/** How long a video may take to show a picture. */
const PICTURE_LIMIT_MS = 4000;
const LARGEST_PICTURE: PictureSize = { width: 800, height: 600 };

/** Lets the page's own player read a video or sound; nothing when it can't. */
export async function readWithMediaElement(content: Blob, kind: PlayableKind): Promise<MediaReading | undefined> {
  const element = document.createElement(kind === "Video" ? "video" : "audio");
  const address = PAGE_OBJECT_URLS.create(content);
  try {
    element.preload = kind === "Video" ? "auto" : "metadata";
    element.src = address;
    await heard(element, "loadedmetadata");
    const reading = readingOf(element);
    if (!(element instanceof HTMLVideoElement) || reading.width === undefined) return reading;
    const picture = await pictureOf(element).catch((error: unknown) => {
      logger.warn("a video gave no picture", { error });
      return undefined;
    });
    return { ...reading, ...(picture && { picture }) };
  } catch (error) {
    logger.warn("a video or sound could not be read", { kind, error });
    return undefined;
  } finally {
    // Without a source the element lets go of the content.
    element.removeAttribute("src");
    element.load();
    PAGE_OBJECT_URLS.revoke(address);
  }
}

/** Waits for an event of an element; fails with the element, and when its time is over. */
function heard(element: HTMLMediaElement, event: "loadedmetadata" | "seeked", limitMs?: number): Promise<void> {
  return new Promise((resolve, reject) => {
    element.addEventListener(event, () => resolve(), { once: true });
    element.addEventListener("error", () => reject(new Error(element.error?.message)), { once: true });
    if (limitMs !== undefined) setTimeout(() => reject(new Error(`nothing came within ${limitMs} ms`)), limitMs);
  });
}

/** What a video shows after its first moments, which are black in many. */
async function pictureOf(video: HTMLVideoElement): Promise<Uint8Array | undefined> {
  const shown = heard(video, "seeked", PICTURE_LIMIT_MS);
  video.currentTime = Number.isFinite(video.duration) ? Math.min(1, video.duration / 4) : 0;
  await shown;
  const { width, height } = fitted({ width: video.videoWidth, height: video.videoHeight }, LARGEST_PICTURE);
  const canvas = document.createElement("canvas");
  canvas.width = width;
  canvas.height = height;
  canvas.getContext("2d")?.drawImage(video, 0, 0, width, height);
  const picture = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, "image/webp", 0.85));
  return picture ? new Uint8Array(await picture.arrayBuffer()) : undefined;
}
