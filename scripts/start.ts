/** Opens the app, as `npm start` does. */
import { completeSession, displayProblem } from "./desktop-session.ts";
import { buildIfStale } from "./fresh-build.ts";
import { runApp } from "./run-app.ts";

const problem = displayProblem();
if (problem) {
  console.error(problem);
  process.exit(1);
}
// Awaited first, so that the app, which inherits this process's environment, starts only once the
// session is complete.
await completeSession(true);
if (!buildIfStale()) process.exit(1);
process.exit(await runApp());
