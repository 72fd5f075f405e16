/** In pixels of the layout, or of the device where a picture is asked for. */
export interface PictureSize {
  readonly width: number;
  readonly height: number;
}

/** What a message's picture or film takes at most. */
export const PICTURE_BOUND: PictureSize = { width: 400, height: 300 };

/** A size scaled into a bound, never enlarged; the bound itself where a side is not known. */
export function fitted({ width = 0, height = 0 }: Partial<PictureSize>, bound: PictureSize): PictureSize {
  if (!(width > 0 && height > 0)) return bound;
  const scale = Math.min(1, bound.width / width, bound.height / height);
  // A line of a picture is still something to see.
  return { width: Math.max(1, Math.round(width * scale)), height: Math.max(1, Math.round(height * scale)) };
}

/** A strip that is cut to a box would else be asked for in a length that nobody sees. */
const MOST_CUT_AWAY = 4;

/** A size scaled until it fills a box that cuts the rest away, never enlarged; the box itself where a side is not known. */
export function covering({ width = 0, height = 0 }: Partial<PictureSize>, box: PictureSize): PictureSize {
  if (!(width > 0 && height > 0)) return box;
  const [across, down] = [box.width / width, box.height / height];
  const scale = Math.min(1, Math.max(across, down), MOST_CUT_AWAY * Math.min(across, down));
  return { width: Math.ceil(width * scale), height: Math.ceil(height * scale) };
}

/** The size in which a picture is asked for, so that it is sharp on a screen of that pixel ratio. */
export function deviceSize({ width, height }: PictureSize, pixelRatio: number): PictureSize {
  const ratio = pixelRatio > 0 ? pixelRatio : 1;
  return { width: Math.ceil(width * ratio), height: Math.ceil(height * ratio) };
}
