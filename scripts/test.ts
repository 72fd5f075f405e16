/** The whole test run: checks, build and four kinds of tests, side by side where one does not need the other. */
import { type ChildProcess, spawn } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { setUpHomeserver } from "./homeserver/homeserver.ts";

interface Counts {
  readonly passed: number;
  readonly failed: number;
  readonly skipped: number;
}

interface Report extends Counts {
  /** The tests that passed only at their second try, each with why the first one failed. */
  readonly unsteady: readonly string[];
}

interface TestResult {
  readonly fullName: string;
  readonly status: string;
  readonly failureMessages: readonly string[];
}

const env = { ...process.env, TALVERO_PAGES: fileURLToPath(new URL("../dist/renderer", import.meta.url)) };
const scratch = mkdtempSync(join(tmpdir(), "talvero-tests-"));
const running = new Set<ChildProcess>();
const failed: string[] = [];
const notRun: string[] = [];
const total = { passed: 0, failed: 0, skipped: 0 };

/** Runs a program and gives its whole output and whether it went well. It leads a process group of its own. */
function run(command: string, args: readonly string[]): Promise<{ output: string; ok: boolean }> {
  return new Promise((resolve) => {
    const child = spawn(command, args, { stdio: ["ignore", "pipe", "pipe"], detached: true, env });
    running.add(child);
    let output = "";
    for (const stream of [child.stdout, child.stderr]) stream.on("data", (text) => (output += text));
    child.on("error", (error) => resolve({ output: `${output}${error}\n`, ok: false }));
    child.on("close", (code) => {
      endGroup(child);
      running.delete(child);
      resolve({ output, ok: code === 0 });
    });
  });
}

/** Ends what a program that this run started may have left behind. */
function endGroup(child: ChildProcess): void {
  try {
    if (child.pid !== undefined) process.kill(-child.pid, "SIGKILL");
  } catch {
    // Nothing was left.
  }
}

/** Runs one step and tells how it went; the output is shown only when it failed. */
async function step(name: string, command: string, args: readonly string[]): Promise<boolean> {
  const start = Date.now();
  const { output, ok } = await run(command, args);
  tell(name, ok, start, "", output);
  return ok;
}

function tell(name: string, ok: boolean, start: number, details: string, output: string): void {
  const seconds = Math.round((Date.now() - start) / 1000);
  if (ok) {
    console.log(`ok      ${name}${details} (${seconds} s)`);
    return;
  }
  failed.push(name);
  console.log(`FAILED  ${name}${details} (${seconds} s)\n${output.trimEnd()}\n`);
}

/** Runs one kind of tests. A kind of which no test ran counts as failed. */
async function tests(kind: string): Promise<void> {
  const start = Date.now();
  const report = join(scratch, `${kind}.json`);
  const reporters = ["--reporter=default", "--reporter=json", `--outputFile.json=${report}`];
  const { output, ok } = await run("vitest", ["run", "--project", kind, ...reporters]);
  const { unsteady, ...counts } = read(report);
  for (const name of ["passed", "failed", "skipped"] as const) total[name] += counts[name];
  const ran = counts.passed + counts.failed > 0;
  const details = ran
    ? `: ${counts.passed} passed${counts.failed > 0 ? `, ${counts.failed} failed` : ""}`
    : ": none ran";
  tell(`${kind} tests`, ok && ran, start, details, output);
  for (const test of unsteady) console.log(`        at the second try: ${test}`);
}

function read(report: string): Report {
  try {
    const { numPassedTests, numFailedTests, numPendingTests, testResults } = JSON.parse(readFileSync(report, "utf8"));
    const tests = (testResults as readonly { assertionResults: readonly TestResult[] }[]).flatMap(
      ({ assertionResults }) => assertionResults,
    );
    const unsteady = tests
      .filter(({ status, failureMessages }) => status === "passed" && failureMessages.length > 0)
      .map(({ fullName, failureMessages: [why = ""] }) => `${fullName}: ${why.split("\n")[0]?.slice(0, 300)}`);
    return { passed: numPassedTests, failed: numFailedTests, skipped: numPendingTests, unsteady };
  } catch {
    return { passed: 0, failed: 0, skipped: 0, unsteady: [] };
  }
}

/** Whether there is a homeserver to test against. A set-up that fails is told here and again in the closing lines. */
async function homeserver(): Promise<boolean> {
  if (process.env.TALVERO_HOMESERVER) return true;
  const start = Date.now();
  try {
    await setUpHomeserver();
    console.log(`ok      test homeserver (${Math.round((Date.now() - start) / 1000)} s)`);
    return true;
  } catch (error) {
    notRun.push(`homeserver and app tests: ${error instanceof Error ? error.message : error}`);
    console.log(`MISSING test homeserver: ${notRun.at(-1)}`);
    return false;
  }
}

function endAll(): void {
  for (const child of running) endGroup(child);
  rmSync(scratch, { recursive: true, force: true });
}
process.on("exit", endAll);
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) process.on(signal, () => process.exit(1));

const hasHomeserver = homeserver();
const built = step("build", "node", ["scripts/build.ts"]);
await Promise.all([
  step("types", "tsc", ["--noEmit"]),
  step("types of the page", "tsc", ["--noEmit", "-p", "tsconfig.page.json"]),
  step("lint", "biome", ["check", "--formatter-enabled=false", "--error-on-warnings", "."]),
  step("imports", "node", ["scripts/import-rules.ts"]),
  step("format", "biome", ["format", "."]),
  built,
]);
await tests("plain");
const isBuilt = await built;
if (!isBuilt) notRun.push("page and app tests: the build failed");
await Promise.all([isBuilt && tests("page"), hasHomeserver.then((there) => (there ? tests("homeserver") : undefined))]);
if (isBuilt && (await hasHomeserver)) await tests("app");

console.log("");
if (failed.length > 0) console.log(`failed: ${failed.join(", ")}`);
for (const line of notRun) console.log(`not run: ${line}`);
const checksFailed = failed.length > 0 && total.failed === 0 ? 1 : 0;
console.log(`${total.passed} passed, ${total.failed + checksFailed} failed, ${total.skipped} skipped`);
process.exit(failed.length > 0 ? 1 : 0);
