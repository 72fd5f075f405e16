/**
 * The sign on the product's mark: a path on the mark's canvas of 128 by 128, within 24 to 104 across and 26 to 88 down.
 * The mark draws it in white on its bubble, the page's glyph in the colour of the text.
 */
export const MARK_PATH =
  "M33 26h62a9 9 0 0 1 0 18H73v35a9 9 0 0 1-18 0V44H33a9 9 0 0 1 0-18zM94 68a10 10 0 1 1 0 20 10 10 0 1 1 0-20z";
