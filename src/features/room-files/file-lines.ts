import { type FileKind, fileKindOf } from "../../common/controls/files/file-kinds.ts";
import { ELLIPSIS } from "../../common/controls/progress-lines.ts";
import { readableSize } from "../../common/controls/readable-size.ts";
import { dayText } from "../../common/controls/time-texts.ts";
import type { MediaInfo } from "../../shared/core-port/messages.ts";
import type { RoomFile } from "../../shared/core-port/reading.ts";
import type { RoomFilesStatus } from "./use-room-files.ts";

const SEPARATOR = " · ";

/** What the panel says over its files. */
interface FileLines {
  readonly loading?: string;
  readonly empty?: string;
  readonly problem?: string;
}

export function fileLinesOf({ files, loading, failed }: RoomFilesStatus): FileLines {
  if (loading) return { loading: `Loading files${ELLIPSIS}` };
  if (failed) return { problem: "The files could not be loaded." };
  return files.length === 0 ? { empty: "No files have been shared here yet." } : {};
}

/** The kind of a file's document. What is played is told by what it was sent as, not by its name. */
export function kindOf({ kind, filename, mimetype }: MediaInfo): FileKind {
  if (kind === "Video") return "Video";
  return kind === "Audio" ? "Sound" : fileKindOf(filename, mimetype);
}

/** How large a file is, who shared it and when. */
export function fileDetailsOf({ media: { size }, message }: RoomFile): string {
  const details = [message.senderName, dayText(message.timestampMs)];
  return (size === undefined ? details : [readableSize(size), ...details]).join(SEPARATOR);
}
