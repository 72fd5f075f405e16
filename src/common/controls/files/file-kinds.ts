/*
 * Sorts files into kinds and gives each kind its glyph. The extension is asked first, then pieces
 * of the media type in their order, then the part of the type before the slash, and "Other" is
 * left when none of them matches.
 */
import type { GlyphName } from "../glyphs/icons.ts";

export type FileKind =
  | "Pdf"
  | "Archive"
  | "Document"
  | "Spreadsheet"
  | "Presentation"
  | "Text"
  | "Code"
  | "Picture"
  | "Sound"
  | "Video"
  | "Other";

const EXTENSIONS: Readonly<Record<Exclude<FileKind, "Other">, string>> = {
  Pdf: "pdf",
  Archive: "zip 7z rar tar gz tgz bz2 xz zst",
  Document: "doc docx odt rtf pages",
  Spreadsheet: "xls xlsx ods csv tsv numbers",
  Presentation: "ppt pptx odp key",
  Text: "txt md log",
  Code: "c cpp cs css go h html java js json kt php ps1 py rb rs sh sql swift toml ts tsx xml yaml yml",
  Picture: "png jpg jpeg gif webp bmp svg heic avif tif tiff",
  Sound: "mp3 wav ogg oga flac m4a opus aac",
  Video: "mp4 mkv webm mov avi m4v",
};

/**
 * Turned round into one entry per extension. An extension listed under two kinds would count for
 * the later one.
 */
const KIND_OF_EXTENSION = new Map(
  Object.entries(EXTENSIONS).flatMap(([kind, extensions]) =>
    extensions.split(" ").map((extension) => [extension, kind as FileKind] as const),
  ),
);

/** Pieces of a media type that tell the kind. The first one found counts, so the order matters. */
const MIME_PIECES: readonly (readonly [string, FileKind])[] = [
  ["pdf", "Pdf"],
  ["zip", "Archive"],
  ["x-7z", "Archive"],
  ["x-rar", "Archive"],
  ["x-tar", "Archive"],
  ["gzip", "Archive"],
  ["msword", "Document"],
  ["wordprocessingml", "Document"],
  ["opendocument.text", "Document"],
  ["ms-excel", "Spreadsheet"],
  ["spreadsheetml", "Spreadsheet"],
  ["opendocument.spreadsheet", "Spreadsheet"],
  ["text/csv", "Spreadsheet"],
  ["ms-powerpoint", "Presentation"],
  ["presentationml", "Presentation"],
  ["opendocument.presentation", "Presentation"],
  ["json", "Code"],
  ["javascript", "Code"],
  ["xml", "Code"],
  ["text/html", "Code"],
  ["text/css", "Code"],
];

const KIND_OF_TOP_TYPE: ReadonlyMap<string, FileKind> = new Map([
  ["text", "Text"],
  ["image", "Picture"],
  ["audio", "Sound"],
  ["video", "Video"],
]);

/** A file's kind by the end of its name, else by its media type. */
export function fileKindOf(name: string, mimeType?: string): FileKind {
  // Without the check for a dot, lastIndexOf gives -1 and the whole name would pass for an
  // extension: a file named "key" would become a Presentation. For "archive.tar.gz" only "gz" is
  // looked up.
  const byName = name.includes(".") && KIND_OF_EXTENSION.get(name.slice(name.lastIndexOf(".") + 1).toLowerCase());
  if (byName) return byName;
  const type = mimeType?.toLowerCase() ?? "";
  // A wordprocessingml type that ends in "+xml" is a Document because that piece stands before
  // "xml". "image/svg+xml" has only "xml" to match, so it is Code and never reaches the top type
  // "image".
  const byPiece = MIME_PIECES.find(([piece]) => type.includes(piece));
  return byPiece?.[1] ?? KIND_OF_TOP_TYPE.get(type.split("/", 1)[0] ?? "") ?? "Other";
}

const GLYPHS: Readonly<Record<FileKind, GlyphName>> = {
  Pdf: "FilePdf",
  Archive: "FileZip",
  Document: "FileDoc",
  Spreadsheet: "FileXls",
  Presentation: "FilePpt",
  Text: "FileText",
  Code: "FileCode",
  Picture: "FileImage",
  Sound: "FileAudio",
  Video: "FileVideo",
  Other: "File",
};

export const fileGlyphOf = (kind: FileKind): GlyphName => GLYPHS[kind];
