/*
 * Launches the engine with one empty page, finds that page over the engine's link and asks it
 * until it has painted. The result is the time from launch to first paint and the memory held
 * right after it, a measure of what the engine costs without the app.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { findEngine } from "../src/desktop-shell/engine/find-engine.ts";
import { launchEngine } from "../src/desktop-shell/engine/launch-engine.ts";
import { openTestDesktop } from "../src/testing/desktop.ts";
import { until } from "../src/testing/shell-run.ts";
import { megabytesOf } from "./memory.ts";

/** When the page first painted, by the machine's clock; 0 before that. */
export const FIRST_PAINT =
  "(() => { const [first] = performance.getEntriesByType('paint'); return first ? performance.timeOrigin + first.startTime : 0; })";

/** How long the engine alone takes to paint an empty window, and what it holds then. */
export async function emptyWindow(): Promise<{ readonly paint: number; readonly megabytes: number }> {
  const desktop = await openTestDesktop();
  // The launch below is handed no environment, so the desktop's goes into this process's own,
  // before the engine is looked up and started.
  Object.assign(process.env, desktop.environment);
  const folder = mkdtempSync(join(tmpdir(), "talvero-bench-"));
  // Taken once the desktop is open, so that its start doesn't count.
  const start = Date.now();
  const engine = await launchEngine({
    program: findEngine(process.env),
    profile: folder,
    crashFolder: join(folder, "crashes"),
    hardwareAcceleration: false,
    reachableHosts: [],
    spelling: false,
    testPort: false,
    switches: ["--app=data:text/html,<title>Empty</title>empty"],
  });
  const { browser } = engine.link;
  let page: string | undefined;
  await until("the empty page", async () => {
    const { targetInfos } = await browser.call("Target.getTargets");
    page = targetInfos.find((target: { type: string }) => target.type === "page")?.targetId;
    return page !== undefined;
  });
  // With "flatten", calls to the page go over the same link, marked with this session's id.
  const { sessionId } = await browser.call("Target.attachToTarget", { targetId: page, flatten: true });
  let painted = 0;
  await until("its first paint", async () => {
    // The constant holds a function as text, and the brackets call it. It gives 0 until there is a
    // paint, which keeps the wait going.
    const expression = `${FIRST_PAINT}()`;
    painted = (await engine.link.session(sessionId).call("Runtime.evaluate", { expression })).result.value;
    return painted > 0;
  });
  const megabytes = megabytesOf(engine.processId);
  // The engine has to be gone before its display and its profile folder are.
  browser.post("Browser.close");
  await engine.ended;
  desktop.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 5 });
  return { paint: painted - start, megabytes };
}
