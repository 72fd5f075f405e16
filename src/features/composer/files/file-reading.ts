/*
 * Turns a file into its bytes plus what can be learned of its content. The declared MIME type
 * alone decides which reader is asked, and the caller passes the readers in. Where a reader gives
 * nothing, the file still comes back with bytes, name and type.
 */
import type { PictureSize } from "../../../common/core/pictures/picture-sizes.ts";
import type { ReadFile } from "../../../common/core/timeline/staged-files-store.ts";
import { Logger } from "../../../shared/log.ts";
import { type MediaReading, type PlayableKind, readWithMediaElement } from "./media-reading.ts";

const logger = new Logger("features/composer/files/file-reading");

/** How the page learns what a file's name and type don't tell. A reader that can't read it gives nothing. */
export interface FileReaders {
  readonly picture: (content: Blob) => Promise<PictureSize | undefined>;
  readonly playable: (content: Blob, kind: PlayableKind) => Promise<MediaReading | undefined>;
}

/** Reads a file as it will be sent, with a picture's preview. */
export async function readFile(file: File, readers: FileReaders): Promise<ReadFile> {
  const { name, type: mimeType } = file;
  const bare = { bytes: new Uint8Array(await file.arrayBuffer()), name, mimeType };
  if (mimeType.startsWith("image/")) {
    const size = await readers.picture(file);
    // Only a picture whose size was read gets a preview.
    return size ? { file: { ...bare, ...size }, picture: file } : { file: bare };
  }
  const kind = playableKindOf(mimeType);
  // Spreading undefined adds nothing, so "application/pdf" yields the bare file and no reader is
  // called.
  return { file: { ...bare, ...(kind && (await readers.playable(file, kind))) } };
}

function playableKindOf(mimeType: string): PlayableKind | undefined {
  if (mimeType.startsWith("video/")) return "Video";
  return mimeType.startsWith("audio/") ? "Sound" : undefined;
}

async function decodeWithPage(content: Blob): Promise<PictureSize | undefined> {
  try {
    const bitmap = await createImageBitmap(content);
    const { width, height } = bitmap;
    // Frees the decoded pixels without waiting for garbage collection. The size is read first, as
    // a closed bitmap reports 0 by 0.
    bitmap.close();
    return { width, height };
  } catch (error) {
    logger.warn("a picture could not be decoded", { error });
    return undefined;
  }
}

export const pageReaders: FileReaders = { picture: decodeWithPage, playable: readWithMediaElement };
