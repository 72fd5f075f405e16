/** Restarts the core on an account's files, in a process of its own, and tells how long the rooms' list took. */
import { join } from "node:path";
import { pathToFileURL } from "node:url";

const [folder = "", service = ""] = process.argv.slice(2);
process.env.TALVERO_E2E = "1";
const core = await import(pathToFileURL(join(import.meta.dirname, "../src/matrix-core/module/core-module.ts")).href);

const start = performance.now();
const app = await core.open(folder, join(folder, "logs"), service);
const session = await app.restore();
let rooms = 0;
session.followRoomList("conversations", (changes: readonly { readonly values?: readonly unknown[] }[]) => {
  rooms += changes[0]?.values?.length ?? 0;
});
const milliseconds = performance.now() - start;
const megabytes = process.memoryUsage().rss / 2 ** 20;
process.stdout.write(JSON.stringify({ rooms, milliseconds, megabytes }), () => process.exit(0));
