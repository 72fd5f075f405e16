import { join } from "node:path";
import { pathToFileURL } from "node:url";
import type { CoreModule } from "../../matrix-core/interface.ts";

const CORE_MODULE = "talvero-core.mjs";

/** The systems, each with its processor, for which the Matrix core is made. */
const SYSTEMS: readonly string[] = ["linux-x64", "darwin-arm64", "win32-x64"];

/** Loads the Matrix core's module from its folder. */
export async function loadCore(
  folder: string,
  { platform, arch }: Pick<NodeJS.Process, "platform" | "arch"> = process,
): Promise<CoreModule> {
  if (!SYSTEMS.includes(`${platform}-${arch}`)) throw new Error(`no core module is built for ${platform} on ${arch}`);
  return import(pathToFileURL(join(folder, CORE_MODULE)).href);
}
