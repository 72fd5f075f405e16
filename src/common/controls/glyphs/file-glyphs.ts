/*
 * Builds the glyphs for kinds of file as SVG strings when the module loads. Each one but the plain
 * file lays a sign over the same sheet and fold. The sheet and fold are translucent and the sign
 * is at full strength, so it stands out in the one current colour, and the tone names let a style
 * colour the three apart.
 */
import { box, disc, edge, fill, glyph, holes, line, toned } from "./drawing.ts";

const PAPER =
  '<path data-tone="paper" fill-opacity="0.36" d="M64 16h80v48a20 20 0 0 0 20 20h48v136a20 20 0 0 1-20 20H64a20 20 0 0 1-20-20V36a20 20 0 0 1 20-20z"/>';
/**
 * Fills just the corner that the sheet leaves out, from 144 16 to 212 84, along the same arc. If
 * the two translucent shapes overlapped, the shared strip would look darker.
 */
const FOLD = '<path data-tone="fold" fill-opacity="0.68" d="M144 16l68 68h-48a20 20 0 0 1-20-20z"/>';

/** The document with the sign of its kind. */
const file = (...sign: readonly string[]): string => glyph(PAPER, FOLD, toned("mark", ...sign));

export const FILE_GLYPHS = {
  File: glyph(PAPER, FOLD),
  FileAudio: file(
    edge(6, "M78 146h18l28-22v72l-28-22H78z"),
    line(10, "M142 144a22 22 0 0 1 0 32M158 128a46 46 0 0 1 0 64"),
  ),
  FileCode: file(line(12, "M104 128l-30 32 30 32M152 128l30 32-30 32")),
  FileDoc: file(line(12, "M76 116h104M76 144h104M76 172h104M76 200h64")),
  FileImage: file(fill(disc(98, 130, 14)), edge(8, "M76 200l34-36 18 18 24-30 30 48z")),
  FilePdf: file(
    line(
      9,
      "M78 200c22-14 52-54 52-84 0-16-18-16-18 0 0 30 34 62 58 62 18 0 16-18-2-18-28 0-76 18-92 30-8 6-6 14 2 10z",
    ),
  ),
  FilePpt: file(line(10, "M72 112h112M80 112v60h96v-60M128 172v12M128 184l-22 24M128 184l22 24")),
  FileText: file(line(12, "M76 124h52M102 124v56M150 148h32M150 176h32M76 206h106")),
  FileVideo: file(edge(12, "M106 124v72l54-36z")),
  FileXls: file(line(10, "M76 116h104v88H76zM76 145h104M76 175h104M118 116v88")),
  FileZip: file(
    fill(
      box(128, 30, 20, 16, 3),
      box(108, 50, 20, 16, 3),
      box(128, 70, 20, 16, 3),
      box(108, 90, 20, 16, 3),
      box(128, 110, 20, 16, 3),
      box(108, 130, 20, 16, 3),
    ),
    holes(box(104, 156, 48, 56, 12), box(118, 182, 20, 16, 4)),
  ),
};
