import { closeSync, openSync, readSync } from "node:fs";
import { join } from "node:path";
import x11, { type X11Client } from "x11";

declare module "x11" {
  interface X11Client {
    require(extension: "damage", answer: (error: Error | null, damage: X11Damage) => void): void;
  }
  /** Tells when something on the display has changed. */
  interface X11Damage {
    readonly ReportLevel: { readonly NonEmpty: number };
    Create(damage: number, drawable: number, level: number): void;
    /** The next change is told only after this. */
    Subtract(damage: number, repair: number, parts: number): void;
  }
}

/** A place on the screen, in pixels. */
export interface ScreenArea {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

/** Only every third row is looked at: no word is lower than that. */
const ROW_STEP = 3;
/** The share of a word's pixels that must stand where they stay. */
const MOST = 0.8;

/**
 * Keeps what a virtual display shows after each change, by the file that holds its pixels, and tells afterwards when
 * something came. The programs that are measured don't know of it, and it takes next to nothing of the processor.
 */
export class ScreenRecord {
  readonly #file: number;
  readonly #start: number;
  readonly #rowLength: number;
  readonly #rows: number;
  readonly #frames: { readonly at: number; readonly pixels: Uint32Array }[] = [];
  readonly #display: X11Client;
  #isStopped = false;

  /** The display of the environment was started with this folder for its pixels. */
  static open(folder: string): Promise<ScreenRecord> {
    return new Promise((resolve, reject) => {
      const client = x11.createClient({}, (error, display) => {
        const root = display?.screen[0]?.root;
        if (error || root === undefined) return reject(error);
        client.require("damage", (missing, damage) => {
          if (missing) return reject(missing);
          const record = new ScreenRecord(folder, client);
          const changes = client.AllocID();
          client.on("event", () => {
            if (record.#isStopped) return;
            damage.Subtract(changes, 0, 0);
            record.#look();
          });
          damage.Create(changes, root, damage.ReportLevel.NonEmpty);
          resolve(record);
        });
      });
    });
  }

  private constructor(folder: string, display: X11Client) {
    this.#display = display;
    this.#file = openSync(join(folder, "Xvfb_screen0"), "r");
    // The head of a window dump, in whole numbers of four bytes: its length first, the row's at 12, the colours' at 19.
    const head = Buffer.alloc(100);
    readSync(this.#file, head, 0, head.length, 0);
    const headNumber = (at: number): number => head.readUInt32BE(4 * at);
    this.#start = headNumber(0) + 12 * headNumber(19);
    this.#rowLength = headNumber(12);
    this.#rows = Math.floor(headNumber(5) / ROW_STEP);
    this.#look();
  }

  stop(): void {
    this.#isStopped = true;
    this.#display.terminate();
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
