/** Enough that a block of messages sets about a fifth of the bits. */
export const FILTER_BYTES = 4096;

/**
 * A Bloom filter of a text's trigrams: it notes which sequences of three bytes stand somewhere in it. Whoever looks for a
 * word sees by the small filter that most texts don't have it, and needs not read them.
 */
export function filterOf(text: Uint8Array): Uint8Array {
  const filter = new Uint8Array(FILTER_BYTES);
  for (let at = 2; at < text.length; at += 1) {
    const bit = bitOf(text, at);
    filter[bit >> 3] = (filter[bit >> 3] ?? 0) | (1 << (bit & 7));
  }
  return filter;
}

/** False when the text surely doesn't hold the piece; a piece of two bytes or less may stand anywhere. */
export function mayHold(filter: Uint8Array, piece: Uint8Array): boolean {
  for (let at = 2; at < piece.length; at += 1) {
    const bit = bitOf(piece, at);
    if (((filter[bit >> 3] ?? 0) & (1 << (bit & 7))) === 0) return false;
  }
  return true;
}

/** The place in the filter of the three bytes that end at `at`. */
function bitOf(text: Uint8Array, at: number): number {
  const sequence = ((text[at - 2] ?? 0) << 16) | ((text[at - 1] ?? 0) << 8) | (text[at] ?? 0);
  return (Math.imul(sequence, 0x9e3779b1) >>> 0) % (FILTER_BYTES * 8);
}
