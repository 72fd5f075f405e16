/*
 * Checks `withoutPlace` on files made in memory: pictures from sharp, and small PNG parts, films
 * and JPEG beginnings put together by hand. Where a file built by hand holds a place, one function
 * makes it twice, with the place and with its blank, and the result for the first must equal the
 * second to the byte. So a changed length or neighbour fails the test as much as a place that
 * stays.
 */
import { crc32, deflateSync } from "node:zlib";
import sharp from "sharp";
import { expect, test } from "vitest";
import { withoutPlace } from "./without-place.ts";

const XMP = `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description xmlns:exif="http://ns.adobe.com/exif/1.0/" exif:GPSLatitude="48,51.5N" exif:Make="Ada's"/></rdf:RDF></x:xmpmeta>`;

test.each(["jpeg", "png", "webp", "avif"] as const)("a %s picture loses its place and nothing else", async (format) => {
  const picture = sharp({ create: { width: 40, height: 30, channels: 3, background: "#287" } })
    .withExif({ IFD0: { Copyright: "By Ada" }, IFD3: { GPSLatitude: "48/1 51/1 30/1", GPSMapDatum: "Home Street 7" } })
    .withXmp(XMP);
  const bytes = await picture.toFormat(format).toBuffer();
  // Without this, a picture that never held the place would pass the checks below.
  expect(bytes.toString("latin1")).toMatch(/Home Street 7/);
  const sent = Buffer.from(withoutPlace(bytes));
  expect(sent.toString("latin1")).not.toMatch(/Home|48,51/);
  expect(sent.toString("latin1")).toMatch(/By Ada/);
  // A PNG picture has its words packed.
  expect(`${(await sharp(sent).metadata()).xmp}`).toBe(XMP.replace("48,51.5N", "        "));
  // Only in a PNG picture are words packed anew, which may change their length.
  if (format !== "png") expect(sent).toHaveLength(bytes.length);
  const pixels = (file: Buffer) => sharp(file, { failOn: "warning" }).raw().toBuffer();
  expect(await pixels(sent)).toEqual(await pixels(bytes));
  // Blanks count as no place, so a second pass finds nothing and gives the same object back.
  expect(withoutPlace(sent)).toBe(sent);
});

function pngOf(type: string, head: string, text: Buffer): Buffer {
  const part = Buffer.concat([Buffer.from(`....${type}${head}`, "latin1"), text, Buffer.alloc(4)]);
  // The length counts the data alone, without the 4 bytes each for itself, the type and the sum:
  // with "Home" the first part made below is 33 bytes long and says 21.
  part.writeUInt32BE(part.length - 12);
  part.writeUInt32BE(crc32(part.subarray(4, -4)), part.length - 4);
  return Buffer.concat([Buffer.from("\x89PNG\r\n\x1a\n", "latin1"), part]);
}

test("a PNG picture that a program made of a photograph loses the place in each form that it has there", () => {
  const converted = (place: string): readonly Buffer[] => {
    const agency = Buffer.from(`\x1c\x02\x69\0\x03Ada\x1c\x02\x5c\0\x04${place}`, "latin1").toString("hex");
    // The two entries have 8 and 9 bytes, hence 17. The break after 20 digits falls inside the
    // head of the second entry, so that one is found only once the lines are joined.
    const lines = Buffer.from(`\niptc\n      17\n${agency.slice(0, 20)}\n${agency.slice(20)}\n`);
    return [
      pngOf("tEXt", "exif:GPSMapDatum\0", Buffer.from(place)),
      pngOf("tEXt", "Raw profile type iptc\0", lines),
      pngOf("zTXt", "Raw profile type iptc\0\0", deflateSync(lines)),
      pngOf("iTXt", "XML:com.adobe.xmp\0\x01\0\0\0", deflateSync(XMP.replace("48,51.5N", place))),
    ];
  };
  expect(converted("Home").map(withoutPlace)).toEqual(converted("    "));
});

const FILM = "\0\0\0\x10ftypmp42....";
test.each([
  ["a phone's film", `${FILM}\0\0\0\x28moov\0\0\0\x20\u00a9xyz\0\x12\x15\xc7`, "+48.8577+002.2950/", "...."],
  ["another phone's", `${FILM}\0\0\0\x40moovilst\0\0\0\x2adata....`, "+48.8577+002.2950+030.000/", "..."],
  ["an attribute", `\xff\xd8..<rdf:RDF photoshop:Credit="Ada" photoshop:City="`, "L'Aquila", `"/></rdf:RDF>`],
  ["an element", "\xff\xd8..<rdf:RDF><drone:GpsLatitude>", "48.8577", "</drone:GpsLatitude></rdf:RDF>"],
  [
    "an agency's word",
    "\xff\xd8..8BIM\x04\x04......\x1c\x02\x69\0\x03Ada\x1c\x02\x5c\0\x04",
    "Home",
    "\x1c\x02\0\0\x02\0\x04",
  ],
])("%s loses its place and nothing else", (_, before, place, after) => {
  const file = (words: string) => Buffer.from(before + words + after, "latin1");
  expect(withoutPlace(file(place))).toEqual(file(" ".repeat(place.length)));
});

test("a film's box for its place becomes an empty one", () => {
  const film = (box: string) => Buffer.from(`${FILM}\0\0\0\x20moov\0\0\0\x18${box}`, "latin1");
  const sent = withoutPlace(film("loci\0\0\0\0\x55\xc4Home\0\0\0\x02\x4b\x85"));
  // The box keeps its 24 bytes, 4 for the length, 4 for "free" and 16 empty ones, so nothing
  // behind it moves.
  expect(sent).toEqual(film(`free${"\0".repeat(16)}`));
});

// The blanks in front keep the TIFF mark out of the first bytes, which alone decide whether a file
// is searched.
test("what is no picture is sent as it is", () => {
  const text = Buffer.from('II*\0 <rdf:RDF exif:GPSLatitude="48"/>'.padStart(60));
  expect(withoutPlace(text)).toBe(text);
});
