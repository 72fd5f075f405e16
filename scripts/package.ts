/** Makes the file that installs Talvero, below `packages`, as `npm run package` does. */
import { readFileSync, statSync } from "node:fs";
import { relative } from "node:path";
import { fileURLToPath } from "node:url";
import { buildIfStale } from "./fresh-build.ts";
import { pack } from "./pack.ts";

const from = (path: string): string => fileURLToPath(new URL(`../${path}`, import.meta.url));

/**
 * Where the packed copy finds newer versions: the update server's address, and the file of the Ed25519 key that signs its
 * feed. Without both it doesn't update itself.
 */
const { TALVERO_UPDATE_SERVER: server, TALVERO_UPDATE_KEY: keyFile, TALVERO_CHANNEL: channel = "stable" } = process.env;
/** The Matrix account that takes problem reports. Without it the debug information is only copied. */
const { TALVERO_REPORT_ACCOUNT: reportAccount } = process.env;

if (process.platform !== "linux" || process.arch !== "x64") {
  console.error("Packages can be made on Linux on x64 only.");
  process.exit(1);
}
if (!server !== !keyFile) {
  console.error("A package that updates itself needs both TALVERO_UPDATE_SERVER and TALVERO_UPDATE_KEY.");
  process.exit(1);
}
if (reportAccount && !/^@[^:]+:.+$/.test(reportAccount)) {
  console.error("TALVERO_REPORT_ACCOUNT must be a whole Matrix id, such as @reports:example.org.");
  process.exit(1);
}
if (!buildIfStale()) process.exit(1);
console.log("Packing Talvero...");
const { version } = JSON.parse(readFileSync(from("package.json"), "utf8")) as { version: string };
const feed = server && keyFile ? { server, channel, privateKey: readFileSync(keyFile, "utf8") } : undefined;
const installer = await pack({ version, folder: from("packages"), feed, reportAccount });
console.log(`${relative(process.cwd(), installer)}: ${(statSync(installer).size / 1e6).toFixed(1)} MB`);
