import { PAGE_OBJECT_URLS } from "../../../common/core/object-urls.ts";
import type { ComposerFile } from "../../../shared/core-port/composing.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/composer/files/media-reading");

export type PlayableKind = "Video" | "Sound";

/** What a video or sound tells of itself. */
export type MediaReading = Pick<ComposerFile, "durationMs" | "width" | "height">;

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

/** Lets the page's own player read a video's or sound's metadata; nothing when it can't. */
export function readWithMediaElement(content: Blob, kind: PlayableKind): Promise<MediaReading | undefined> {
  const element = document.createElement(kind === "Video" ? "video" : "audio");
  const address = PAGE_OBJECT_URLS.create(content);
  return new Promise((resolve) => {
    const finish = (reading: MediaReading | undefined): void => {
      element.onloadedmetadata = null;
      element.onerror = null;
      // Without a source the element lets go of the content.
      element.removeAttribute("src");
      element.load();
      PAGE_OBJECT_URLS.revoke(address);
      resolve(reading);
    };
    element.onloadedmetadata = () => finish(readingOf(element));
    element.onerror = () => {
      logger.warn("a video or sound could not be read", { kind, error: element.error?.message });
      finish(undefined);
    };
    element.preload = "metadata";
    element.src = address;
  });
}
