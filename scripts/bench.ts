/*
 * Builds the app if it is stale, then runs the benches whose file names contain one of the command
 * line's words, or all of them without words. Each run is a child process that hands its figures
 * back as one marked line of JSON. A bench that fails counts as one miss and the next still runs;
 * any miss makes the exit code 1.
 */
import { spawnSync } from "node:child_process";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import { type Figure, median } from "../bench/figure.ts";
import { CHILD_SWITCHES } from "../src/desktop-shell/processes/child-program.ts";
import { buildIfStale } from "./fresh-build.ts";

const folder = fileURLToPath(new URL("../bench", import.meta.url));
const RUNS_OF_TIMED = 9;
const MARK = "figures: ";

/** Runs one bench in a process of its own, with the memory of the core host's, and reads the figures that it prints last. */
function measure(file: string): Figure[] {
  // The newline before the mark keeps it at the start of a line even after unfinished output.
  // Exiting only in the write's callback lets the figures through first, and ends the child though
  // handles may still be open.
  const script = `const { run } = await import(${JSON.stringify(pathToFileURL(join(folder, file)).href)});
process.stdout.write("\\n${MARK}" + JSON.stringify(await run()) + "\\n", () => process.exit(0));`;
  const ran = spawnSync(process.execPath, [...CHILD_SWITCHES, "--expose-gc", "--input-type=module", "-e", script], {
    encoding: "utf8",
    stdio: ["ignore", "pipe", "inherit"],
    timeout: 300_000,
    maxBuffer: 1 << 28,
  });
  const line = ran.stdout.split("\n").findLast((text) => text.startsWith(MARK));
  if (ran.status !== 0 || line === undefined) throw new Error(`it ended with ${ran.status ?? ran.signal}`);
  return JSON.parse(line.slice(MARK.length)) as Figure[];
}

/** The figures of a bench; where one is a time, the medians of nine runs. */
function figuresOf(file: string): Figure[] {
  const first = measure(file);
  if (!first.some((figure) => figure.timed)) return first;
  // The first run counts as one of the nine, so eight follow. Figures are matched by position: a
  // bench must return them in the same order each time.
  const runs = [first, ...Array.from({ length: RUNS_OF_TIMED - 1 }, () => measure(file))];
  return first.map((figure, index) =>
    figure.timed ? { ...figure, value: median(runs.map((run) => run[index]?.value ?? Number.NaN)) } : figure,
  );
}

function isMissed({ value, bar, timed }: Figure): boolean {
  // A timed figure with a bar of 300 is missed only above 600. The negated comparison makes NaN a
  // miss too.
  return bar !== undefined && !(value <= (timed ? 2 * bar : bar));
}

if (!buildIfStale()) process.exit(1);
const shown = new Intl.NumberFormat("en", { maximumFractionDigits: 2 });
const words = process.argv.slice(2);
let missed = 0;
for (const file of readdirSync(folder).filter((name) => name.endsWith(".bench.ts"))) {
  if (words.length > 0 && !words.some((word) => file.includes(word))) continue;
  console.log(`\n${file.slice(0, -".bench.ts".length)}`);
  try {
    for (const figure of figuresOf(file)) {
      const { name, value, unit, bar } = figure;
      const verdict = bar === undefined ? "" : ` (at most ${shown.format(bar)})${isMissed(figure) ? "  MISSED" : ""}`;
      if (isMissed(figure)) missed += 1;
      console.log(`  ${name}: ${shown.format(value)}${unit && ` ${unit}`}${verdict}`);
    }
  } catch (error) {
    missed += 1;
    console.log(`  failed: ${error instanceof Error ? error.message : error}`);
  }
}
if (missed > 0) console.log(`\n${missed} missed`);
process.exitCode = missed > 0 ? 1 : 0;
