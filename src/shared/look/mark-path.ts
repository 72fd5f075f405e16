/**
 * The sign on the product's mark: a path on the mark's canvas of 128 by 128, within 24 to 104 across and 26 to 88 down.
 * The mark draws it in white on its bubble, the page's glyph in the colour of the text.
 */
export const MARK_PATH =
  "M30 26h20a7 7 0 0 1 6 4l8 15 8-15a7 7 0 0 1 6-4h20a6 6 0 0 1 6 6c0 18-11 30-28 32v18a6 6 0 0 1-6 6H58a6 6 0 0 1-6-6V64C35 62 24 50 24 32a6 6 0 0 1 6-6z";
