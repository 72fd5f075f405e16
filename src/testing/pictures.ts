/*
 * Draws plain-coloured test images in memory with sharp and returns their encoded bytes: an
 * animated GIF or a still PNG.
 */
import sharp from "sharp";

/** A square GIF that shows each colour for so many milliseconds, again and again. */
export async function colourGif(side: number, lasting: Readonly<Record<string, number>>): Promise<Uint8Array> {
  const colours = Object.keys(lasting);
  const pictures = await Promise.all(
    colours.map((background) =>
      sharp({ create: { width: side, height: side, channels: 3, background } })
        .raw()
        .toBuffer(),
    ),
  );
  // The frames lie one below another in a single buffer, and pageHeight tells sharp where to cut:
  // three colours at side 4 make a strip 4 wide and 12 high.
  const raw = { width: side, height: side * colours.length, channels: 3, pageHeight: side } as const;
  return new Uint8Array(
    await sharp(Buffer.concat(pictures), { raw })
      .gif({ delay: Object.values(lasting), loop: 0 })
      .toBuffer(),
  );
}

export async function colourPicture(width: number, height: number, background: string): Promise<Uint8Array> {
  return new Uint8Array(
    await sharp({ create: { width, height, channels: 3, background } })
      .png()
      .toBuffer(),
  );
}
