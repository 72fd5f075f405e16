import { existsSync, readFileSync } from "node:fs";
import { join, resolve } from "node:path";
import { desktopPlatformOf } from "../../features/diagnostics/system-facts.ts";
import type { PackedSettings } from "../../installation/interface.ts";
import { followTimeZone } from "../../shared/node/time-zone.ts";
import { Talvero } from "./talvero.ts";

declare const TALVERO_VERSION: string;

const [node = "", script = "", ...args] = process.argv;

const appFolder = resolve(import.meta.dirname, "..");
const resources = join(appFolder, "resources");
/** Packing puts the icon pictures beside the built app; a build from source has none. */
const packed = existsSync(resources);
const settings: PackedSettings = packed
  ? JSON.parse(readFileSync(join(appFolder, "package.json"), "utf8"))
  : { version: TALVERO_VERSION };

// The core host reads it there.
if (settings.reportAccount) process.env.TALVERO_REPORT_ACCOUNT ??= settings.reportAccount;

const talvero = new Talvero({
  platform: desktopPlatformOf(process.platform),
  packed,
  version: settings.version,
  updates: settings.updates,
  appFolder,
  resourcesFolder: packed ? resources : undefined,
  appImage: process.env.APPIMAGE || undefined,
  program: [node, script],
  args,
  environment: process.env,
});
// Not awaited: the build gives a program that waits at its top further files to load before it begins.
void talvero.start();
// Its log files are named by the day.
followTimeZone();
