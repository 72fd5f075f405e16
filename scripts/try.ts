/**
 * Opens the app on a homeserver of its own with some people, rooms and talk, signed in as Ada. `npm run try -- dark`
 * takes a theme. Everything is gone afterwards.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { CoreModule } from "../src/matrix-core/interface.ts";
import { SETTING_CHOICES } from "../src/shared/core-port/settings.ts";
import { completeSession, displayProblem } from "./desktop-session.ts";
import { buildIfStale } from "./fresh-build.ts";
import { startHomeserver } from "./homeserver/homeserver.ts";
import { makeLively } from "./homeserver/lively.ts";
import { runApp } from "./run-app.ts";

const problem = displayProblem();
if (problem) {
  console.error(problem);
  process.exit(1);
}
await completeSession(false);

const word = process.argv[2]?.toLowerCase();
/**
 * Upper and lower case don't matter; no word, or one that names no theme, gives "System".
 */
const theme = SETTING_CHOICES.theme.find((name) => name.toLowerCase() === word) ?? "System";
// Leaves before the homeserver and the folder exist, since `process.exit` would skip the clean-up
// in `finally`.
if (!buildIfStale()) process.exit(1);
const { address, stop } = await startHomeserver();
console.log("Filling a homeserver...");
const folder = mkdtempSync(join(tmpdir(), "talvero-try-"));
const data = join(folder, "ada");
process.env.TALVERO_E2E = "1";

try {
  // The cast to `string` keeps the type check from resolving a built file that may not be there
  // yet.
  const core = (await import("../dist/matrix-core/talvero-core.mjs" as string)) as CoreModule;
  const { ada, ben } = await makeLively(address, core, folder);
  // Opened only to store the theme in the data folder that the app is given below, and closed
  // again before the app starts on it.
  const app = await core.open(data, join(data, "logs"), "Talvero");
  await app.setSetting("theme", theme);
  await app.close();
  console.log(`The homeserver is ${address}.`);
  for (const person of [ada, ben]) console.log(`  user ${person.userName}, password "${person.password}"`);
  // Only sets the code, so that `finally` still runs; the bare `process.exit()` at the end then
  // uses it.
  process.exitCode = await runApp({ TALVERO_E2E_USER_DATA: data });
} finally {
  await stop();
  rmSync(folder, { recursive: true, force: true });
}
process.exit();
