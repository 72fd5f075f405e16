export type PictureOpacity = "Opaque" | "Transparent";

/** The longest side at which a picture's pixels are read: a photograph straight from a camera is made smaller first. */
const LONGEST_SIDE = 512;

/** The most pictures whose opacity is remembered. */
const REMEMBERED = 1000;

/** The opacity of the pictures read so far, by address; an object URL never stands for another picture. */
const known = new Map<string, PictureOpacity>();

/** Whether any pixel of a picture, given as red, green, blue and alpha bytes, is not fully opaque. */
export function hasTransparentPixel(pixels: ArrayLike<number>): boolean {
  for (let alpha = 3; alpha < pixels.length; alpha += 4) {
    if (pixels[alpha] !== 255) return true;
  }
  return false;
}

/** Whether a loaded picture lets what lies under it show. One whose pixels can't be read counts as opaque. */
export function opacityOf(picture: HTMLImageElement, url: string): PictureOpacity {
  const remembered = known.get(url);
  if (remembered) return remembered;
  const opacity = readOpacity(picture);
  const [oldest] = known.keys();
  if (known.size >= REMEMBERED && oldest !== undefined) known.delete(oldest);
  known.set(url, opacity);
  return opacity;
}

function readOpacity(picture: HTMLImageElement): PictureOpacity {
  const { naturalWidth, naturalHeight } = picture;
  const scale = Math.min(1, LONGEST_SIDE / Math.max(naturalWidth, naturalHeight, 1));
  const width = Math.max(1, Math.round(naturalWidth * scale));
  const height = Math.max(1, Math.round(naturalHeight * scale));
  try {
    const surface = new OffscreenCanvas(width, height).getContext("2d", { willReadFrequently: true });
    if (!surface) return "Opaque";
    surface.drawImage(picture, 0, 0, width, height);
    return hasTransparentPixel(surface.getImageData(0, 0, width, height).data) ? "Transparent" : "Opaque";
  } catch {
    return "Opaque";
  }
}
