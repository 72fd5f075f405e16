import { closeSync, openSync, readSync } from "node:fs";
import { join } from "node:path";

/** A place on the screen, in pixels. */
export interface ScreenArea {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** Only every third row is looked at: no word is lower than that. */
const ROW_STEP = 3;
const LOOK_EVERY_MS = 6;
/** The share of a word's pixels that must stand where they stay. */
const MOST = 0.8;

/**
 * Follows what a virtual display shows by the file that holds its pixels, and tells afterwards when something came. No
 * program that is measured knows of it.
 */
export class ScreenRecord {
  readonly #file: number;
  readonly #start: number;
  readonly #rowLength: number;
  readonly #rows: number;
  readonly #frames: { readonly at: number; readonly pixels: Uint32Array }[] = [];
  readonly #timer: NodeJS.Timeout;

  /** The display was started with this folder for its pixels. */
  constructor(folder: string) {
    this.#file = openSync(join(folder, "Xvfb_screen0"), "r");
    // The head of a window dump, in whole numbers of four bytes: its length first, the row's at 12, the colours' at 19.
    const head = Buffer.alloc(100);
    readSync(this.#file, head, 0, head.length, 0);
    const headNumber = (at: number): number => head.readUInt32BE(4 * at);
    this.#start = headNumber(0) + 12 * headNumber(19);
    this.#rowLength = headNumber(12);
    this.#rows = Math.floor(headNumber(5) / ROW_STEP);
    this.#look();
    this.#timer = setInterval(() => this.#look(), LOOK_EVERY_MS);
  }

  stop(): void {
    clearInterval(this.#timer);
    closeSync(this.#file);
  }

  /** When an area's words came that stand there at the end, by the machine's clock. */
  wordsCame(area: ScreenArea): number {
    const last = this.#frames.at(-1)?.pixels ?? new Uint32Array();
    const places = this.#placesIn(area);
    const ground = mostFrequent(places.map((place) => last[place] ?? 0));
    const ink = places.filter((place) => last[place] !== ground);
    const stands = ({ pixels }: { readonly pixels: Uint32Array }): boolean =>
      ink.length > 0 && ink.filter((place) => pixels[place] === last[place]).length >= MOST * ink.length;
    return this.#frames.find(stands)?.at ?? Number.NaN;
  }

  #look(): void {
    const at = Date.now();
    const pixels = new Uint32Array((this.#rows * this.#rowLength) / 4);
    const bytes = new Uint8Array(pixels.buffer);
    for (let row = 0; row < this.#rows; row += 1)
      readSync(
        this.#file,
        bytes,
        row * this.#rowLength,
        this.#rowLength,
        this.#start + row * ROW_STEP * this.#rowLength,
      );
    const before = this.#frames.at(-1)?.pixels;
    if (before === undefined || Buffer.compare(Buffer.from(before.buffer), Buffer.from(pixels.buffer)) !== 0)
      this.#frames.push({ at, pixels });
  }

  #placesIn({ left, top, width, height }: ScreenArea): number[] {
    const places: number[] = [];
    for (let row = Math.ceil(top / ROW_STEP); row * ROW_STEP < top + height; row += 1)
      for (let column = Math.round(left); column < left + width; column += 1)
        places.push((row * this.#rowLength) / 4 + column);
    return places;
  }
}

function mostFrequent(values: readonly number[]): number | undefined {
  const counts = new Map<number, number>();
  for (const value of values) counts.set(value, (counts.get(value) ?? 0) + 1);
  return [...counts].sort(([, one], [, other]) => other - one)[0]?.[0];
}
