import { type Content, record, text } from "../matrix-event.ts";
import { encryptFile } from "../media/attachment-cipher.ts";
import { filmPicture, smallPicture } from "../media/fitted-picture.ts";
import type { Questions } from "../session/homeserver.ts";
import type { StagedFile, StagedFiles } from "./staged-files.ts";

interface Uploader {
  readonly homeserver: Questions;
  /** Breaks the upload off. */
  readonly signal: AbortSignal;
}

/** What the homeserver is told of a file that it can't read, or of which nothing is known. */
const SOME_BYTES = "application/octet-stream";

/**
 * Uploads a message's file, and the small picture that goes with it; gives the content that names them. `onProgress` hears
 * how much of the file has gone out, between 0 and 1.
 */
export async function uploadFile(
  uploader: Uploader,
  files: StagedFiles,
  file: StagedFile,
  content: Content,
  isEncrypted: boolean,
  onProgress: (share: number) => void,
): Promise<Content> {
  // The small one first: if it failed after the file, a bad line would have to take that once more.
  const small = await uploadSmall(uploader, files, file, content, isEncrypted);
  const bytes = isEncrypted ? await files.readEncrypted(file) : await files.read(file);
  const told = isEncrypted
    ? { mimeType: SOME_BYTES }
    : { mimeType: text(record(content.info)?.mimetype) || SOME_BYTES, name: content.filename as string };
  const url = await uploader.homeserver.upload(bytes, {
    ...told,
    signal: uploader.signal,
    onProgress: (sent) => onProgress(sent / Math.max(1, bytes.length)),
  });
  const named = isEncrypted ? { file: { ...file.key, url } } : { url };
  return { ...content, ...named, ...(small && { info: { ...record(content.info), ...small } }) };
}

/** A film has its picture beside it. Of a picture the homeserver makes a small one itself, where it can read it. */
async function uploadSmall(
  { homeserver, signal }: Uploader,
  files: StagedFiles,
  file: StagedFile,
  { msgtype }: Content,
  isEncrypted: boolean,
): Promise<Content | undefined> {
  const isUnreadPicture = isEncrypted && msgtype === "m.image";
  const small =
    file.picture !== undefined
      ? await filmPicture(Buffer.from(file.picture, "base64"))
      : isUnreadPicture && (await smallPicture(await files.read(file)));
  if (!small) return undefined;
  const { info } = small;
  if (!isEncrypted) {
    const url = await homeserver.upload(small.bytes, { mimeType: text(info.mimetype) ?? "", signal });
    return { thumbnail_info: info, thumbnail_url: url };
  }
  const { bytes, key } = await encryptFile(small.bytes);
  const url = await homeserver.upload(bytes, { mimeType: SOME_BYTES, signal });
  return { thumbnail_info: info, thumbnail_file: { ...key, url } };
}
