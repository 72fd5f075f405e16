/** Opens the app, as `npm start` does. */
import { fileURLToPath } from "node:url";
import { displayProblem, joinSession } from "./desktop-session.ts";
import { buildIfStale } from "./fresh-build.ts";
import { runApp } from "./run-app.ts";

const problem = displayProblem();
if (problem) {
  console.error(problem);
  process.exit(1);
}
const outcome = await joinSession(fileURLToPath(import.meta.url));
if (outcome === undefined) buildIfStale();
process.exit(outcome ?? (await runApp()));
