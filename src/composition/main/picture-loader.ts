import type { PictureLoader } from "./window-icons.ts";

/** Reads a picture file into a square of pixels. The library loads with the first picture: few runs need one. */
export const loadPicture: PictureLoader = async (file, size) => {
  const { default: sharp } = await import("sharp");
  const image = sharp(file).resize(size, size, { fit: "contain", background: "#0000" }).ensureAlpha();
  const { data, info } = await image.raw().toBuffer({ resolveWithObject: true });
  return { width: info.width, height: info.height, pixels: data };
};
