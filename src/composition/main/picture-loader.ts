import { readFile } from "node:fs/promises";
import type { PictureLoader } from "./window-icons.ts";

/**
 * Reads a square of pixels as packing has left it. To read a picture here would take a library that holds up the start
 * and 30 MB of memory.
 */
export const loadPicture: PictureLoader = async (file, size) => {
  const pixels = await readFile(file);
  return pixels.length === 4 * size * size ? { width: size, height: size, pixels } : undefined;
};
