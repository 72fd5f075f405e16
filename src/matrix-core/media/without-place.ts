import { crc32 } from "node:zlib";

/** What stands before the data that cameras write into a picture, and how far before. */
const CAMERA_DATA = [
  ["Exif\0\0", 6],
  ["eXIf", 4],
  ["EXIF", 8],
] as const;
const GPS_POINTER = 0x8825;
/** The bytes of one value of each type. */
const SIZES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];

/** What editing programs write beside that, and what phones write into films. */
const WORDS = [
  { begin: "<x:xmpmeta", end: "</x:xmpmeta>", place: /(?<=GPS\w*(?:="|>))[^"<]+/g },
  { begin: "\u00a9xyz", end: "/", place: /[+-]\d+\.\d+[+-]\d+\.\d+.*/gs },
  { begin: "ilst", end: undefined, place: /[+-]\d\d\.\d+[+-]\d{3}\.\d+[^/]{0,20}\//g },
];
const MOST_FOUND = 8;
const LONGEST_WORDS = 256 * 1024;

/** Pictures and films by their first bytes. */
const HOLDS_PLACES = /^(?:\xff\xd8|\x89PNG|II\*\0|MM\0\*|RIFF.{4}WEBP|.{4}ftyp)/s;

/**
 * A picture or film without the place where it was taken, which is often somebody's home, and which nobody sees who sends it.
 * All else stays as it is, to the byte. Any other file is given back untouched.
 */
export function withoutPlace(bytes: Uint8Array): Uint8Array {
  if (!HOLDS_PLACES.test(Buffer.from(bytes.subarray(0, 12)).toString("latin1"))) return bytes;
  const copy = Buffer.from(bytes);
  let isChanged = clearPlace(copy);
  for (const [mark, length] of CAMERA_DATA) {
    for (const at of marksIn(copy, mark)) isChanged = clearPlace(copy.subarray(at + length)) || isChanged;
  }
  for (const { begin, end, place } of WORDS) {
    for (const at of marksIn(copy, begin)) {
      const last = end === undefined ? -1 : copy.indexOf(end, at + begin.length, "latin1");
      const words = copy.subarray(at, last < 0 ? at + LONGEST_WORDS : last).toString("latin1");
      const without = words.replace(place, (found) => " ".repeat(found.length));
      if (without === words) continue;
      copy.write(without, at, "latin1");
      isChanged = true;
    }
  }
  if (!isChanged) return bytes;
  if (copy[0] === 0x89) writeSums(copy);
  return copy;
}

function marksIn(bytes: Buffer, mark: string): readonly number[] {
  const found: number[] = [];
  for (let at = bytes.indexOf(mark, 0, "latin1"); at >= 0 && found.length < MOST_FOUND; ) {
    found.push(at);
    at = bytes.indexOf(mark, at + 1, "latin1");
  }
  return found;
}

/** Empties the list of what is told of the place; says whether there was one. */
function clearPlace(tiff: Buffer): boolean {
  const isLittle = tiff.toString("latin1", 0, 4) === "II*\0";
  if (!isLittle && tiff.toString("latin1", 0, 4) !== "MM\0*") return false;
  const short = (at: number): number => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  const long = (at: number): number => (isLittle ? tiff.readUInt32LE(at) : tiff.readUInt32BE(at));
  const entriesAt = (list: number): number[] =>
    Array.from({ length: short(list) }, (_, index) => list + 2 + 12 * index);
  try {
    const pointer = entriesAt(long(4)).find((entry) => short(entry) === GPS_POINTER);
    if (pointer === undefined) return false;
    const list = long(pointer + 8);
    const entries = entriesAt(list);
    for (const entry of entries) {
      const length = (SIZES[short(entry + 2)] ?? 0) * long(entry + 4);
      if (length > 4) tiff.fill(0, long(entry + 8), long(entry + 8) + length);
    }
    tiff.fill(0, list, list + 2 + 12 * entries.length);
    return entries.length > 0;
  } catch {
    // It ends too early to say anything.
    return false;
  }
}

/** A PNG picture has a sum of each of its parts, and is broken where one is wrong. */
function writeSums(png: Buffer): void {
  for (let at = 8; at + 12 <= png.length; ) {
    const end = at + 8 + png.readUInt32BE(at);
    if (end + 4 > png.length) return;
    png.writeUInt32BE(crc32(png.subarray(at + 4, end)), end);
    at = end + 4;
  }
}
