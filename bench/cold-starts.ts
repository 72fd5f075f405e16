/**
 * `node bench/cold-starts.ts 9` takes nine cold starts of the built app beside nine empty windows and prints when each of
 * its parts came. Further "dist" folders are compared with the first: `node bench/cold-starts.ts 9 dist .cache/other`.
 */
import { copyFileSync, cpSync, mkdtempSync, rmSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { findEngine } from "../src/desktop-shell/engine/find-engine.ts";
import { openTestDesktop } from "../src/testing/desktop.ts";
import { type ColdStart, startApp, startEmpty } from "./cold-start.ts";
import { median } from "./figure.ts";
import { preparedReader } from "./prepared-reader.ts";

const DIST = join(import.meta.dirname, "../dist");

interface ColdStarts {
  readonly empty: readonly ColdStart[];
  /** Of each "dist" folder, in the order in which they were given. */
  readonly apps: readonly (readonly ColdStart[])[];
}

/** Starts empty windows and the built apps in turn, one after another, so that nothing else of the engine runs. */
export async function coldStarts(times: number, dists: readonly string[] = [DIST]): Promise<ColdStarts> {
  process.env.TALVERO_E2E = "1";
  // In memory: what the disk has to do at the same time is chance.
  const folder = mkdtempSync("/dev/shm/talvero-cold-starts-");
  // Programs of its own: of memory that they shared with others on this machine only a part would count.
  const programs = mkdtempSync("/dev/shm/talvero-programs-");
  const engineProgram = findEngine(process.env);
  cpSync(dirname(engineProgram), programs, { recursive: true });
  process.env.TALVERO_ENGINE = join(programs, basename(engineProgram));
  const node = join(programs, "node");
  copyFileSync(process.execPath, node);
  const reader = await preparedReader();
  const desktop = await openTestDesktop("openbox", "1600x1000", folder);
  Object.assign(process.env, desktop.environment);
  const startEach = async (): Promise<readonly ColdStart[]> => {
    const started: ColdStart[] = [];
    for (const [index, dist] of dists.entries())
      started.push(await startApp(node, dist, join(folder, `data-${index}`), folder));
    return started;
  };
  for (const index of dists.keys()) reader.copyData(join(folder, `data-${index}`));
  // The first start of each folder makes what the later ones find, and isn't counted.
  const engine = (await startEach())[0]?.engine ?? [];
  const emptyStart = (): Promise<ColdStart> => startEmpty(engine, join(folder, "empty"), folder);
  await emptyStart();
  const empty: ColdStart[] = [];
  const rounds: (readonly ColdStart[])[] = [];
  for (let time = 0; time < times; time += 1) {
    empty.push(await emptyStart());
    rounds.push(await startEach());
  }
  desktop.close();
  reader.close();
  // Apart from the folder, whose removal ends early when the display takes its own file away meanwhile.
  for (const each of [programs, folder]) rmSync(each, { recursive: true, force: true, maxRetries: 5 });
  return { empty, apps: dists.map((_, index) => rounds.flatMap((round) => round[index] ?? [])) };
}

/** The middle one of when a part came. */
export const medianOf = (starts: readonly ColdStart[], part: string): number =>
  median(starts.map(({ came }) => came[part] ?? Number.NaN));

export const medianMegabytes = (starts: readonly ColdStart[]): number =>
  median(starts.map(({ megabytes }) => megabytes));

/** Prints a table: a row for each part, a column for the empty windows and one for each app. */
function print({ empty, apps }: ColdStarts): void {
  const columns = [empty, ...apps];
  const row = (name: string, read: (starts: readonly ColdStart[]) => number): void => {
    const cells = columns.map((starts) => {
      const value = read(starts);
      return (Number.isNaN(value) ? "" : `${Math.round(value)}`).padStart(8);
    });
    console.log(name.padEnd(18) + cells.join(""));
  };
  const parts = new Set(apps.flatMap((starts) => starts.flatMap(({ came }) => Object.keys(came))));
  const byTime = [...parts].sort((one, other) => medianOf(apps[0] ?? [], one) - medianOf(apps[0] ?? [], other));
  console.log(
    "medians in ms".padEnd(18) +
      ["empty", ...apps.map((_, index) => `app ${index + 1}`)].map((name) => name.padStart(8)).join(""),
  );
  for (const part of byTime) row(part, (starts) => medianOf(starts, part));
  row("MB", medianMegabytes);
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const [times = "5", ...dists] = process.argv.slice(2);
  print(await coldStarts(Number(times), dists.length === 0 ? undefined : dists.map((each) => resolve(each))));
  process.exit();
}
