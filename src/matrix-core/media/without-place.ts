import { crc32, deflateSync, inflateSync } from "node:zlib";

/** A stretch of a file that tells the place. */
interface Telling {
  readonly start: number;
  readonly end: number;
  /** What says nothing there. */
  readonly blank: " " | "\0" | "free";
}

/** Pictures and films by their first bytes. */
const HOLDS_PLACES = /^(?:\xff\xd8|\x89PNG|GIF8|II\*\0|MM\0\*|RIFF.{4}WEBP|.{4}ftyp)/s;

/**
 * A picture or film without the place where it was taken, which is often somebody's home, and which nobody sees who sends it.
 * All else stays as it is, to the byte. Any other file is given back untouched.
 */
export function withoutPlace(bytes: Uint8Array): Uint8Array {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  if (!HOLDS_PLACES.test(file.toString("latin1", 0, 12))) return bytes;
  const copy = file[0] === 0x89 ? pngWithoutPlace(file) : blanked(file);
  return copy === file ? bytes : copy;
}

/** A copy in which the places are blank; the file itself where it tells none. */
function blanked(file: Buffer): Buffer {
  const telling = stretchesOf(file).flatMap(({ start, end }) => {
    const stretch = file.subarray(start, end);
    const found = [
      ...cameraPlaces(stretch),
      ...namedPlaces(stretch),
      ...writtenPlaces(stretch),
      ...filmPlaces(stretch),
    ];
    return found.map((part) => ({ ...part, start: start + part.start, end: start + part.end }));
  });
  if (telling.length === 0) return file;
  const copy = Buffer.from(file);
  for (const { start, end, blank } of telling) copy.subarray(start, end).fill(blank);
  return copy;
}

/** Where to look: everywhere, but for what a film shows and sounds like, which is most of it. */
function stretchesOf(file: Buffer): readonly { readonly start: number; readonly end: number }[] {
  const whole = [{ start: 0, end: file.length }];
  if (file.toString("latin1", 4, 8) !== "ftyp") return whole;
  const boxes = [];
  for (let start = 0; start + 16 <= file.length; ) {
    const short = file.readUInt32BE(start);
    const size = short === 1 ? Number(file.readBigUInt64BE(start + 8)) : short || file.length;
    if (size < 8) return whole;
    const end = Math.min(start + size, file.length);
    boxes.push({ start, end, type: file.toString("latin1", start + 4, start + 8) });
    start = end;
  }
  return boxes.some(({ type }) => type === "moov") ? boxes.filter(({ type }) => type !== "mdat") : whole;
}

function marksIn(file: Buffer, mark: string): readonly number[] {
  const found: number[] = [];
  const bytes = Buffer.from(mark, "latin1");
  for (let at = file.indexOf(bytes); at >= 0; at = file.indexOf(bytes, at + 1)) found.push(at);
  return found;
}

/** A camera's own data are a small TIFF file, wherever in a picture they lie. */
const cameraPlaces = (file: Buffer): readonly Telling[] =>
  ["II*\0", "MM\0*"].flatMap((mark) =>
    marksIn(file, mark).flatMap((at) =>
      placesInTiff(file.subarray(at), mark === "II*\0").map(({ start, end }) => ({
        start: at + start,
        end: at + end,
        blank: "\0" as const,
      })),
    ),
  );

const GPS_LIST = 0x8825;
/** The bytes of one value of each type. */
const SIZES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];
/** What says that it is longer is no such value. */
const LONGEST_VALUE = 0xffff;

function placesInTiff(bytes: Buffer, isLittle: boolean): readonly Pick<Telling, "start" | "end">[] {
  const tiff = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const short = (at: number): number => tiff.getUint16(at, isLittle);
  const long = (at: number): number => tiff.getUint32(at, isLittle);
  const entriesAt = (list: number): readonly number[] =>
    Array.from({ length: short(list) }, (_, index) => list + 2 + 12 * index);
  try {
    const pointer = entriesAt(long(4)).find((entry) => short(entry) === GPS_LIST);
    if (pointer === undefined) return [];
    const list = long(pointer + 8);
    const entries = entriesAt(list);
    if (entries.length === 0) return [];
    const values = entries.map((entry) => {
      const start = long(entry + 8);
      return { start, end: start + (SIZES[short(entry + 2)] ?? 0) * long(entry + 4) };
    });
    // A short value stands in the list itself.
    const elsewhere = values.filter(({ start, end }) => end - start > 4 && end - start <= LONGEST_VALUE);
    return [{ start: list, end: list + 2 + 12 * entries.length }, ...elsewhere];
  } catch {
    // It ends too early, or only looks like one.
    return [];
  }
}

/** What is told of a picture in the form of the news agencies begins with this, after an empty name and its length. */
const AGENCY_DATA = "8BIM\x04\x04";
/** The numbers under which it names places. */
const NAMED_PLACES = [26, 27, 90, 92, 95, 100, 101];

function namedPlaces(file: Buffer): readonly Telling[] {
  const found: Telling[] = [];
  const lists = marksIn(file, AGENCY_DATA).map((mark) => mark + 12);
  // Nothing is before them where they were taken out of a picture.
  for (const list of [0, ...lists]) {
    for (let at = list; file[at] === 0x1c && at + 5 <= file.length; ) {
      const start = at + 5;
      const end = start + file.readUInt16BE(at + 3);
      const isPlace = file[at + 1] === 2 && NAMED_PLACES.includes(file[at + 2] ?? 0);
      if (isPlace && /\S/.test(file.toString("latin1", start, end))) found.push({ start, end, blank: " " });
      at = end;
    }
  }
  return found;
}

const PLACE = ":(?:GPS\\w*|Sub-?location|Location(?:Name|Id)?|City|State|ProvinceState|Country\\w*)";
/** What editing programs write beside that, as attributes or elements, which may have it in inner ones. */
const WRITTEN_PLACE = new RegExp(
  `${PLACE}(?:\\s*=\\s*(?:"([^"]*)"|'([^']*)')|(?:\\s[^<>]*)?>(?:\\s*<[^/<>]+>)*([^<]*)<)`,
  "dgi",
);

const writtenPlaces = (file: Buffer): readonly Telling[] =>
  marksIn(file, "<rdf:RDF").flatMap((at) => {
    const end = file.indexOf("</rdf:RDF>", at);
    const words = file.toString("latin1", at, end < 0 ? at + LONGEST_VALUE : end);
    return [...words.matchAll(WRITTEN_PLACE)].flatMap(({ indices }) =>
      (indices?.slice(1) ?? []).flatMap((place) =>
        place && /\S/.test(words.slice(...place))
          ? [{ start: at + place[0], end: at + place[1], blank: " " as const }]
          : [],
      ),
    );
  });

/** What phones write into films: "+48.8577+002.2950/". */
const COORDINATES = /[+-]\d+\.\d+[+-]\d+\.\d+[^/\0]{0,40}\/?/dg;

const filmPlaces = (file: Buffer): readonly Telling[] => [
  ...["\u00a9xyz", "ilst"].flatMap((mark) =>
    marksIn(file, mark).flatMap((at) =>
      [...file.toString("latin1", at, at + LONGEST_VALUE).matchAll(COORDINATES)].map(({ index, 0: { length } }) => ({
        start: at + index,
        end: at + index + length,
        blank: " " as const,
      })),
    ),
  ),
  // Others have a box for it, which becomes an empty one.
  ...marksIn(file, "loci\0\0\0\0").flatMap((at): Telling[] => {
    const end = at < 4 ? 0 : at - 4 + file.readUInt32BE(at - 4);
    if (end < at + 8 || end > file.length) return [];
    return [
      { start: at, end: at + 4, blank: "free" },
      { start: at + 4, end, blank: "\0" },
    ];
  }),
];

/** A PNG picture is made of parts, each with its length and a sum. It may have the same data packed, and once more as words. */
function pngWithoutPlace(png: Buffer): Buffer {
  const parts = [png.subarray(0, 8)];
  let isSame = true;
  let at = 8;
  while (at + 12 <= png.length) {
    const end = at + 12 + png.readUInt32BE(at);
    if (end > png.length) break;
    const part = png.subarray(at, end);
    const data = part.subarray(8, -4);
    const type = part.toString("latin1", 4, 8);
    const told = type === "IDAT" ? data : type.endsWith("Xt") ? textWithoutPlace(type, data) : blanked(data);
    parts.push(told === data ? part : pngPart(type, told));
    isSame &&= told === data;
    at = end;
  }
  return isSame ? png : Buffer.concat([...parts, png.subarray(at)]);
}

function pngPart(type: string, data: Buffer): Buffer {
  const part = Buffer.concat([Buffer.alloc(4), Buffer.from(type, "latin1"), data, Buffer.alloc(4)]);
  part.writeUInt32BE(data.length, 0);
  part.writeUInt32BE(crc32(part.subarray(4, -4)), part.length - 4);
  return part;
}

/** No camera's data are longer, unpacked. */
const LONGEST_TEXT = 1 << 26;

/** A text follows its name; in "iTXt" also whether it is packed, its language and its name in that. */
const TEXT = { tEXt: /^[^\0]*\0/, zTXt: /^[^\0]*\0\0/, iTXt: /^[^\0]*\0.\0[^\0]*\0[^\0]*\0/s } as const;

const NAMES_PLACE = new RegExp(`^[^\\0]*${PLACE}\\0`, "i");

function textWithoutPlace(type: string, data: Buffer): Buffer {
  const [head] = TEXT[type as keyof typeof TEXT]?.exec(data.toString("latin1")) ?? [];
  if (head === undefined) return data;
  const isPacked = type === "zTXt" || (type === "iTXt" && head.charAt(head.indexOf("\0") + 1) === "\x01");
  try {
    const rest = data.subarray(head.length);
    const text = isPacked ? inflateSync(rest, { maxOutputLength: LONGEST_TEXT }) : rest;
    const told = NAMES_PLACE.test(head) ? Buffer.alloc(text.length, " ") : profileWithoutPlace(text);
    if (told.equals(text)) return data;
    return Buffer.concat([data.subarray(0, head.length), isPacked ? deflateSync(told) : told]);
  } catch {
    // Nobody can unpack it.
    return data;
  }
}

/** Converting programs write a camera's data as digits in lines, behind what they are and their length. */
function profileWithoutPlace(text: Buffer): Buffer {
  const [, head = "", digits] = /^(\n[\w ]+\n *\d+\n)([\da-f\n]+)$/i.exec(text.toString("latin1")) ?? [];
  if (digits === undefined) return blanked(text);
  const told = blanked(Buffer.from(digits.replaceAll("\n", ""), "hex")).toString("hex");
  let at = 0;
  return Buffer.from(head + digits.replace(/[^\n]/g, () => told.charAt(at++)), "latin1");
}
