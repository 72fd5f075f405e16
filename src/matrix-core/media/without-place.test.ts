import sharp from "sharp";
import { expect, test } from "vitest";
import { withoutPlace } from "./without-place.ts";

const XMP = `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="http://www.w3.org/1999/02/22-rdf-syntax-ns#"><rdf:Description xmlns:exif="http://ns.adobe.com/exif/1.0/" exif:GPSLatitude="48,51.5N" exif:Make="Ada's"/></rdf:RDF></x:xmpmeta>`;

test.each(["jpeg", "png", "webp"] as const)("a %s picture loses its place and nothing else", async (format) => {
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

test("a film loses its place, and another file is sent as it is", () => {
  const film = (place: string) =>
    Buffer.from(`\0\0\0\x18ftypmp42....\0\0\0\x20\u00a9xyz\0\x12\x15\xc7${place}/moov`, "latin1");
  expect(withoutPlace(film("+48.8577+002.295"))).toEqual(film(" ".repeat(16)));
  const text = Buffer.from("Exif\0\0 +48.8577+002.295/");
  expect(withoutPlace(text)).toBe(text);
});
