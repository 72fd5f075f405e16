import sharp from "sharp";
import { expect, test } from "vitest";
import { withoutPlace } from "./without-place.ts";

const XMP = `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description xmlns:exif="http://ns.adobe.com/exif/1.0/" exif:GPSLatitude="48,51.5N" exif:Make="Ada's"/></rdf:RDF></x:xmpmeta>`;

test.each(["jpeg", "png", "webp", "avif"] as const)("a %s picture loses its place and nothing else", async (format) => {
  const picture = sharp({ create: { width: 40, height: 30, channels: 3, background: "#287" } })
    .withExif({ IFD0: { Copyright: "By Ada" }, IFD3: { GPSLatitude: "48/1 51/1 30/1", GPSMapDatum: "Home Street 7" } })
    .withXmp(XMP);
  const bytes = await picture.toFormat(format).toBuffer();
  expect(bytes.toString("latin1")).toMatch(/Home Street 7/);
  const sent = Buffer.from(withoutPlace(bytes));
  expect(sent.toString("latin1")).not.toMatch(/Home|48,51/);
  expect(sent.toString("latin1")).toMatch(/By Ada/);
  expect(sent).toHaveLength(bytes.length);
  const pixels = (file: Buffer) => sharp(file, { failOn: "warning" }).raw().toBuffer();
  expect(await pixels(sent)).toEqual(await pixels(bytes));
  expect(withoutPlace(sent)).toBe(sent);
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

test("what is no picture is sent as it is", () => {
  const text = Buffer.from('II*\0 <rdf:RDF exif:GPSLatitude="48"/>'.padStart(60));
  expect(withoutPlace(text)).toBe(text);
});
