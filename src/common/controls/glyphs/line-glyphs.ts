/*
 * Draws the glyphs that consist mainly of strokes, each from a path handed to one shared helper.
 * Paths that several glyphs need stand first as constants, and arrows to the other side are
 * mirrored from them instead of being written again. A few glyphs add filled shapes to their
 * strokes or turn the finished strokes round the middle.
 */
import { disc, fill, glyph, line, mirrored, polygon } from "./drawing.ts";

/**
 * The head's tip and the start of the shaft are both at 40 104, so that they meet; a change to one
 * has to be made to the other. Both bent arrows follow from it.
 */
const REPLY = line(23, "M92 52L40 104l52 52M40 104h96a80 80 0 0 1 80 80v20");
/**
 * Reaches from 40 to 216, equally far to both sides of 128, with the head's tip on the shaft's end
 * at 216 128.
 */
const RIGHT = line(22, "M40 128h176M144 56l72 72-72 72");

/** Two squares, the lower one in front and whole. */
const SQUARES =
  "M92 84h108a16 16 0 0 1 16 16v100a16 16 0 0 1-16 16H100a16 16 0 0 1-16-16V92a8 8 0 0 1 8-8zM172 84V56a16 16 0 0 0-16-16H56a16 16 0 0 0-16 16v100a16 16 0 0 0 16 16h28";

/**
 * Where a glyph has filled parts, its strokes leave room for them. In SlidersHorizontal the first
 * line stops at 132 and goes on at 188, since the disc at 160 with radius 24 covers 136 to 184;
 * moving a disc means moving its gap. Link and Paperclip are written straight and turned by 45
 * degrees round 128 128, which keeps their numbers simple. CopyRegular and CopySquares share one
 * path and differ only in the number before it, as do XRegular and X.
 */
export const LINE_GLYPHS = {
  ArrowBendUpLeft: glyph(REPLY),
  ArrowBendUpRight: glyph(mirrored(REPLY)),
  ArrowLeft: glyph(mirrored(RIGHT)),
  ArrowLineDown: glyph(line(26, "M128 36v124M76 112l52 52 52-52M48 216h160")),
  ArrowRight: glyph(RIGHT),
  ArrowSquareOut: glyph(
    line(
      21,
      "M88 212H64a24 24 0 0 1-24-24V64a24 24 0 0 1 24-24h128a24 24 0 0 1 24 24v124a24 24 0 0 1-24 24h-24M128 216v-104M88 148l40-40 40 40",
    ),
  ),
  ArrowsClockwise: glyph(
    line(20, "M44 118a84 84 0 0 1 146-46l10 10M212 138a84 84 0 0 1-146 46l-10-10"),
    fill(polygon(10, [220, 44], [220, 106], [158, 106]), polygon(10, [36, 212], [36, 150], [98, 150])),
  ),
  ArrowsDownUp: glyph(line(22, "M84 212V44M40 88l44-44 44 44M172 44v168M128 168l44 44 44-44")),
  At: glyph(line(22, "M168 128a40 40 0 1 1-80 0 40 40 0 1 1 80 0zM168 88v52a26 26 0 0 0 52 0v-12a92 92 0 1 0-40 76")),
  BarsLeft: glyph(line(46, "M47 56h162M47 128h98M47 200h130")),
  CaretDoubleRight: glyph(line(24, "M60 56l72 72-72 72M132 56l72 72-72 72")),
  CaretDown: glyph(line(24, "M48 92l80 80 80-80")),
  CaretRight: glyph(line(24, "M92 48l80 80-80 80")),
  Check: glyph(line(24, "M40 140l56 56L216 72")),
  Checks: glyph(line(22, "M20 140l48 48L168 84M124 178l14 12L236 84")),
  CopyRegular: glyph(line(18, SQUARES)),
  CopySquares: glyph(line(23, SQUARES)),
  CornersOut: glyph(
    line(
      21,
      "M160 44h40a12 12 0 0 1 12 12v40M212 160v40a12 12 0 0 1-12 12h-40M96 212H56a12 12 0 0 1-12-12v-40M44 96V56a12 12 0 0 1 12-12h40",
    ),
  ),
  DownloadSimple: glyph(
    line(23, "M128 36v116M80 108l48 48 48-48M40 156v44a16 16 0 0 0 16 16h144a16 16 0 0 0 16-16v-44"),
  ),
  Link: glyph(
    `<g transform="rotate(-45 128 128)">${line(23, "M108 84H72a44 44 0 0 0 0 88h36M148 84h36a44 44 0 0 1 0 88h-36M92 128h72")}</g>`,
  ),
  MagnifyingGlassRegular: glyph(line(22, "M192 114a78 78 0 1 1-156 0 78 78 0 1 1 156 0zM170 170l50 50")),
  Minus: glyph(line(18, "M40 128h176")),
  Paperclip: glyph(
    `<g transform="rotate(45 128 128)">${line(22, "M188 92v86a60 60 0 0 1-120 0V76a40 40 0 0 1 80 0v96a20 20 0 0 1-40 0V96")}</g>`,
  ),
  Plus: glyph(line(24, "M128 40v176M40 128h176")),
  SlidersHorizontal: glyph(
    line(20, "M36 64h96M188 64h32M36 128h24M116 128h104M36 192h112M204 192h16"),
    fill(disc(160, 64, 24), disc(88, 128, 24), disc(176, 192, 24)),
  ),
  SparkleDashes: glyph(line(32, "M128 36v36M128 184v36M36 128h36M184 128h36")),
  Square: glyph(
    line(18, "M60 40h136a20 20 0 0 1 20 20v136a20 20 0 0 1-20 20H60a20 20 0 0 1-20-20V60a20 20 0 0 1 20-20z"),
  ),
  X: glyph(line(24, "M56 56l144 144M200 56L56 200")),
  XBold: glyph(line(51, "M60 60l136 136M196 60L60 196")),
  XRegular: glyph(line(18, "M56 56l144 144M200 56L56 200")),
};
