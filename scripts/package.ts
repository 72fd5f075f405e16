/**
 * Makes the file that installs Talvero, below `packages`, as `npm run package` does. With `--renew` it only signs the feed
 * there anew: copies believe one for two weeks.
 */
import { createPrivateKey } from "node:crypto";
import { readFileSync, statSync } from "node:fs";
import { relative } from "node:path";
import { fileURLToPath } from "node:url";
import { buildIfStale } from "./fresh-build.ts";
import { pack, renewFeed } from "./pack.ts";

const from = (path: string): string => fileURLToPath(new URL(`../${path}`, import.meta.url));

/**
 * Where the packed copy finds newer versions: the update server's address, and the file of the Ed25519 key that signs its
 * feed. Without both it doesn't update itself. Where that key is a new one, copies that know the one before learn of it by
 * that one's file.
 */
const {
  TALVERO_UPDATE_SERVER: server,
  TALVERO_UPDATE_KEY: keyFile,
  TALVERO_UPDATE_KEY_BEFORE: keyFileBefore,
  TALVERO_CHANNEL: channel = "stable",
} = process.env;
/** The Matrix account that takes problem reports. Without it the debug information is only copied. */
const { TALVERO_REPORT_ACCOUNT: reportAccount } = process.env;
const keyIn = (file: string) => createPrivateKey(readFileSync(file, "utf8"));
const keys = keyFile ? { key: keyIn(keyFile), before: keyFileBefore ? keyIn(keyFileBefore) : undefined } : undefined;

if (process.argv.includes("--renew")) {
  if (keys === undefined) throw new Error("signing the feed needs TALVERO_UPDATE_KEY");
  console.log(`The feed offers Talvero ${renewFeed(from("packages"), channel, keys)} for two more weeks.`);
  process.exit();
}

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
const feed = server && keys ? { ...keys, server, channel } : undefined;
const installer = await pack({ version, folder: from("packages"), feed, reportAccount });
console.log(`${relative(process.cwd(), installer)}: ${(statSync(installer).size / 1e6).toFixed(1)} MB`);
