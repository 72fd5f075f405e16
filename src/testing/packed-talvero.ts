/** Starts the built app as a packed copy would: the record that packing would make comes as this program's argument. */
import { resolve } from "node:path";
import type { RunRecord } from "../composition/main/run-record.ts";
import { Talvero } from "../composition/main/talvero.ts";

const [node = "", script = "", packing = "{}", ...args] = process.argv;
const { resourcesFolder, appImage } = JSON.parse(packing) as Pick<RunRecord, "resourcesFolder" | "appImage">;

await new Talvero({
  platform: "Linux",
  packed: true,
  version: "1.2.3",
  updates: undefined,
  appFolder: resolve(import.meta.dirname, "../../dist"),
  resourcesFolder,
  appImage,
  program: [node, script, packing],
  args,
  environment: process.env,
}).start();
