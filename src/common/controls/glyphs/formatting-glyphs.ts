/*
 * Builds the glyphs for text formatting as SVG strings, drawn as open strokes except for the
 * quotation marks, which are filled shapes.
 */
import { fill, glyph, line, turned } from "./drawing.ts";

/**
 * The S of TextStrikethrough is two separate strokes that stop at the bar, so that its middle does
 * not run through the line.
 */
export const FORMATTING_GLYPHS = {
  CodeSimple: glyph(line(24, "M88 64l-64 64 64 64M168 64l64 64-64 64")),
  // The closing marks turned round.
  Quotes: glyph(
    turned(
      180,
      fill(
        "M44 60h52a16 16 0 0 1 16 16v68c0 34-20 56-50 62a11 11 0 0 1-5-21c18-5 29-15 31-29H44a16 16 0 0 1-16-16V76a16 16 0 0 1 16-16z",
        "M160 60h52a16 16 0 0 1 16 16v68c0 34-20 56-50 62a11 11 0 0 1-5-21c18-5 29-15 31-29h-44a16 16 0 0 1-16-16V76a16 16 0 0 1 16-16z",
      ),
    ),
  ),
  TextB: glyph(line(28, "M72 48h64a38 38 0 0 1 0 76H72zM72 124h76a42 42 0 0 1 0 84H72zM72 48v160")),
  TextItalic: glyph(line(24, "M100 48h92M64 208h92M148 48l-40 160")),
  TextStrikethrough: glyph(
    line(
      24,
      "M36 128h184M180 84c-4-24-24-40-54-40-32 0-54 16-54 40 0 16 10 28 24 34M72 168c4 26 26 44 56 44 34 0 56-18 56-44 0-8-2-16-6-22",
    ),
  ),
  TextUnderline: glyph(line(24, "M68 44v72a60 60 0 0 0 120 0V44M60 220h136")),
};
