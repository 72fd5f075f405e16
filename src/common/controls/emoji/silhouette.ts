import { useEffect, useState } from "react";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("common/controls/emoji/silhouette");

/** The side of a face on its button, in pixels. */
const FACE_SIZE = 18;

/** Emoji fonts first: a text font's own glyph for a face is a mere outline. */
const FACE_FONTS = '"Apple Color Emoji", "Segoe UI Emoji", "Noto Color Emoji", sans-serif';

/** From this lightness on a pixel belongs to the body of the face; eyes, mouth and outline are darker. */
const BODY_LIGHTNESS = 128;

/** The body takes at least this share of its square. */
const BODY_SHARE = 1 / 8;

/**
 * The pixels (red, green, blue, alpha) with the face's body in white and all else clear; none for a face that is dark all
 * over, as the purple ones with horns are.
 */
export function silhouetteMask(pixels: ArrayLike<number>): Uint8ClampedArray<ArrayBuffer> | undefined {
  const mask = new Uint8ClampedArray(pixels.length);
  let body = 0;
  for (let at = 0; at + 3 < pixels.length; at += 4) {
    const [red = 0, green = 0, blue = 0, alpha = 0] = [pixels[at], pixels[at + 1], pixels[at + 2], pixels[at + 3]];
    const lightness = 0.2126 * red + 0.7152 * green + 0.0722 * blue;
    const isBody = alpha > 0 && lightness >= BODY_LIGHTNESS;
    if (isBody) body += 1;
    mask.set([255, 255, 255, isBody ? alpha : 0], at);
  }
  return body * 4 < pixels.length * BODY_SHARE ? undefined : mask;
}

/** Makes a picture of the face's silhouette; none for a face without one, or where the page can't draw off the screen. */
async function silhouetteOf(face: string): Promise<string | undefined> {
  if (typeof OffscreenCanvas === "undefined") return undefined;
  const side = Math.round(FACE_SIZE * window.devicePixelRatio);
  const surface = new OffscreenCanvas(side, side);
  const drawing = surface.getContext("2d", { willReadFrequently: true });
  if (!drawing) return undefined;
  drawing.font = `${Math.round(side * 0.85)}px ${FACE_FONTS}`;
  drawing.textAlign = "center";
  drawing.textBaseline = "middle";
  drawing.fillText(face, side / 2, side / 2);
  const mask = silhouetteMask(drawing.getImageData(0, 0, side, side).data);
  if (!mask) return undefined;
  drawing.putImageData(new ImageData(mask, side, side), 0, 0);
  return URL.createObjectURL(await surface.convertToBlob());
}

/** The address of the face's silhouette once it is made; it is released when the face changes or the view goes. */
export function useSilhouette(face: string | undefined): string | undefined {
  const [made, setMade] = useState<{ readonly face: string; readonly url: string }>();

  useEffect(() => {
    if (!face) return;
    let isCurrent = true;
    let address: string | undefined;
    silhouetteOf(face).then(
      (url) => {
        if (!url) return;
        if (!isCurrent) {
          URL.revokeObjectURL(url);
          return;
        }
        address = url;
        setMade({ face, url });
      },
      (error: unknown) => logger.warn("an emoji button's silhouette could not be drawn", { error }),
    );
    return () => {
      isCurrent = false;
      if (address) URL.revokeObjectURL(address);
    };
  }, [face]);

  return made && made.face === face ? made.url : undefined;
}
