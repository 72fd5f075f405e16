/*
 * Draws a pin twice, filled and in strokes; both are written upright, symmetrical about 128, and
 * only then turned by 45, so edit them as upright shapes.
 */
import { fill, glyph, line, turned } from "./drawing.ts";

export const PIN_GLYPHS = {
  PushPin: glyph(
    turned(
      45,
      fill(
        "M92 8h72a14 14 0 0 1 0 28h-4l8 72c24 10 36 26 38 44a14 14 0 0 1-14 16h-54v68a10 10 0 0 1-20 0v-68H64a14 14 0 0 1-14-16c2-18 14-34 38-44l8-72h-4a14 14 0 0 1 0-28z",
      ),
    ),
  ),
  PushPinRegular: glyph(
    turned(
      45,
      line(
        14,
        "M88 18h80M96 18l-8 92c-20 8-32 24-34 40a6 6 0 0 0 6 7h136a6 6 0 0 0 6-7c-2-16-14-32-34-40l-8-92M128 157v84",
      ),
    ),
  ),
};
