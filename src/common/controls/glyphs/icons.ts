/*
 * Gathers the drawings of all glyph groups into one table by name and adds those that are built
 * here from filled shapes with holes. Two outlines are worked out once when the module loads, and
 * the tick is shared by two glyphs. The names of the table become the type that callers have to
 * keep to.
 */
import { bar, box, disc, glyph, holes, polygon } from "./drawing.ts";
import { EMOJI_TAB_GLYPHS } from "./emoji-tab-glyphs.ts";
import { FILE_GLYPHS } from "./file-glyphs.ts";
import { FILLED_GLYPHS } from "./filled-glyphs.ts";
import { FORMATTING_GLYPHS } from "./formatting-glyphs.ts";
import { LINE_GLYPHS } from "./line-glyphs.ts";
import { PEOPLE_GLYPHS } from "./people-glyphs.ts";
import { PIN_GLYPHS } from "./pin-glyphs.ts";

/**
 * Ten points on a circle of radius 92 round 128 128, joined by arcs. Neighbours are about 57
 * apart, less than twice the arc's radius of 34, so the arcs fit without being scaled up.
 */
const SEAL = (() => {
  const waves = 10;
  const points = Array.from({ length: waves }, (_, index) => {
    // Index 0 gives 128.0 36.0 at the top and index 5 gives 128.0 220.0 at the bottom; the points
    // run clockwise.
    const angle = (index / waves) * 2 * Math.PI;
    return `${(128 + 92 * Math.sin(angle)).toFixed(1)} ${(128 - 92 * Math.cos(angle)).toFixed(1)}`;
  });
  // Joining puts arcs only between the points, so the last one back to the first is added by hand;
  // z alone would close the seal with a straight edge. The sweep flag 1 makes each arc bulge
  // outwards on this clockwise round.
  return `M${points.join("A34 34 0 0 1 ")}A34 34 0 0 1 ${points[0]}z`;
})();

const TICK = polygon(9, [72, 132], [87, 117], [112, 141], [167, 87], [182, 102], [112, 172]);

/** Every glyph's drawing by its name; each is a whole document that takes its size and colour from its box. */
export const ICONS = {
  ...FILLED_GLYPHS,
  ...LINE_GLYPHS,
  ...PEOPLE_GLYPHS,
  ...EMOJI_TAB_GLYPHS,
  ...FORMATTING_GLYPHS,
  ...PIN_GLYPHS,
  ...FILE_GLYPHS,
  ChatTeardropText: glyph(
    holes(
      "M132 28a100 100 0 0 1 0 200H48a16 16 0 0 1-16-16v-84A100 100 0 0 1 132 28z",
      box(84, 100, 96, 20, 10),
      box(84, 140, 96, 20, 10),
    ),
  ),
  Palette: glyph(
    holes(
      "M128 24c60 0 104 42 104 96 0 36-24 52-56 52h-24c-18 0-24 14-18 28 8 18 0 32-16 32C64 230 24 186 24 128S70 24 128 24z",
      disc(128, 70, 15),
      disc(80, 98, 15),
      disc(176, 98, 15),
      disc(80, 154, 15),
    ),
  ),
  PaperPlaneRight: glyph(
    holes(
      "M32 46a16 16 0 0 1 23-18l170 86a16 16 0 0 1 0 28L55 228a16 16 0 0 1-23-18l20-64 84-10a8 8 0 0 0 0-16l-84-10z",
    ),
  ),
  PersonSimpleCircle: glyph(
    holes(
      disc(128, 128, 104),
      disc(128, 72, 18),
      "M78 100h100a10 10 0 0 1 2 20l-36 7v17l20 46a10 10 0 0 1-18 8l-18-38-18 38a10 10 0 0 1-18-8l20-46v-17l-36-7a10 10 0 0 1 2-20z",
    ),
  ),
  Prohibit: glyph(
    holes(disc(128, 128, 104), "M128 48a80 80 0 0 1 48 16L64 176A80 80 0 0 1 128 48z", "M192 80A80 80 0 0 1 80 192z"),
  ),
  SealCheck: glyph(holes(SEAL, TICK)),
  ShieldCheck: glyph(
    holes(
      "M56 32h144a24 24 0 0 1 24 24v60c0 62-40 100-90 118a18 18 0 0 1-12 0c-50-18-90-56-90-118V56a24 24 0 0 1 24-24z",
      TICK,
    ),
  ),
  Warning: glyph(
    holes(
      "M107 36a24 24 0 0 1 42 0l84 148a24 24 0 0 1-21 36H44a24 24 0 0 1-21-36z",
      bar(128, 98, 128, 142, 24),
      disc(128, 182, 15),
    ),
  ),
};

/**
 * Taken from the keys, so a wider annotation on the table would lose the check of names.
 */
export type GlyphName = keyof typeof ICONS;
