import { resolve } from "node:path";
import type { ShellPage } from "../src/desktop-shell/pages/app-page.ts";
import { pageFilesIn } from "../src/desktop-shell/pages/page-files.ts";
import { startChildProgram } from "../src/desktop-shell/processes/child-program.ts";
import { pageBridgeOn } from "../src/shared/bridge/page-bridge.ts";
import { openLoaded, startShellRun } from "../src/testing/shell-run.ts";
import { atMost, type Figure, median } from "./figure.ts";

const MESSAGES = 400;
const LARGE = 10_000_000;

/** Posts on the port that the page is given and waits for the echo, from within the page. */
const LISTEN = `() => new Promise((done) => addEventListener("message", ({ data, ports }) => {
  if (data.type !== "bench:port") return;
  globalThis.port = ports[0];
  globalThis.echo = (value) => new Promise((back) => { port.onmessage = (event) => back(event.data); port.postMessage(value); });
  echo("ready").then(done);
}))`;
const ROUND_TRIP = `async () => { const start = performance.now(); await echo({ id: 1, method: "roomSummary" }); return performance.now() - start; }`;

/** The most bytes that the main process held at once while the page fetched a large answer, in the answer's length. */
async function copiesHeld(page: ShellPage): Promise<number> {
  const held = (): number => process.memoryUsage().arrayBuffers;
  await page.call(`() => { globalThis.large = new Uint8Array(${LARGE}); }`);
  globalThis.gc?.();
  const before = held();
  let most = before;
  const timer = setInterval(() => {
    globalThis.gc?.();
    most = Math.max(most, held());
  }, 2);
  await page.call("() => echo(large).then((back) => back.length)");
  clearInterval(timer);
  return (most - before) / LARGE;
}

/** The product's own page in the shell's window, with a child that echoes at the other end of its port. */
export async function run(): Promise<Figure[]> {
  const run = await startShellRun(pageFilesIn(resolve(import.meta.dirname, "../dist/renderer")));
  const options = { bridge: pageBridgeOn("Linux"), caughtKeys: [], portMessage: "bench:port" };
  const page = (await openLoaded(run.shell, { page: options })).page as ShellPage;
  const child = startChildProgram(resolve(import.meta.dirname, "../src/testing/echo-child.ts"), run.relay);
  const ports = run.relay.newPorts();
  child.post("port", [ports.child]);
  const ready = page.call(LISTEN);
  page.givePort(ports.page);
  await ready;

  const trips: number[] = [];
  const calls: number[] = [];
  for (let message = 0; message < MESSAGES; message += 1) {
    trips.push(await page.call(ROUND_TRIP));
    const start = performance.now();
    await page.call("() => 0");
    calls.push(performance.now() - start);
  }
  const copies = await copiesHeld(page);
  child.kill();
  await run.close();
  return [
    atMost("small message to the core host and back, in protocol calls", median(trips) / median(calls), 3),
    atMost("10 MB to the page, in copies that the main process holds", copies, 2),
  ];
}
