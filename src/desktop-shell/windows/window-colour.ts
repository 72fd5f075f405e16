import { readFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { ShellPage } from "../pages/app-page.ts";

const FILE = "window-colour";

/** Paints the page's ground on one point, which reads any notation of a colour. */
const READ_GROUND = `() => {
  const point = new OffscreenCanvas(1, 1).getContext("2d");
  point.fillStyle = getComputedStyle(document.documentElement).backgroundColor;
  point.fillRect(0, 0, 1, 1);
  return [...point.getImageData(0, 0, 1, 1).data];
}`;

/** The colour of the window when the last run ended, such as "#1c8a9b": the next one waits for its page in it. */
export function keptWindowColour(folder: string): string | undefined {
  try {
    const colour = readFileSync(join(folder, FILE), "utf8");
    return /^#[0-9a-f]{6}$/.test(colour) ? colour : undefined;
  } catch {
    return undefined;
  }
}

/** The colour of the page's ground; none of one that is no plain colour. */
export async function readGround(page: ShellPage): Promise<string | undefined> {
  const [red = 0, green = 0, blue = 0, opacity = 0]: readonly number[] = await page.call(READ_GROUND);
  return opacity === 255 ? `#${Buffer.from([red, green, blue]).toString("hex")}` : undefined;
}

/** Keeps the colour of the page's ground for the next run. */
export async function keepWindowColour(folder: string, page: ShellPage): Promise<void> {
  await writeFile(join(folder, FILE), (await readGround(page)) ?? "");
}
