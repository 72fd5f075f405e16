/**
 * The sign on the product's mark: a path on the mark's canvas of 128 by 128, within 24 to 104 across and 26 to 88 down.
 * The mark draws it in white on its bubble, the page's glyph in the colour of the text.
 */
export const MARK_PATH =
  "M31 26h66a7 7 0 0 1 7 7c0 13-10 23-24 24-4 0-6 2-6 6v18a7 7 0 0 1-7 7h-6a7 7 0 0 1-7-7V63c0-4-2-6-6-6C34 56 24 46 24 33a7 7 0 0 1 7-7z";
