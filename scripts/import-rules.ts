/**
 * Holds the map of which folder may import which. Imports are resolved first, so that a relative path cannot slip by;
 * a type import passes where the importing folder may know the other's types.
 */
import { existsSync, globSync, readFileSync } from "node:fs";
import { builtinModules } from "node:module";
import { dirname, join, normalize, relative, resolve } from "node:path";
import { fileURLToPath } from "node:url";

interface Room {
  /** The room's folder below `src`. The first room that holds a file is the file's. */
  readonly folder: string;
  readonly may: readonly string[];
  readonly types?: readonly string[];
  /** Whether its code runs in Node. Code of the page may import no Node module. */
  readonly node?: boolean;
}

const MAIN_FEATURES = ["system-start", "updates", "diagnostics", "notifications"].map((name) => `features/${name}`);
const PAGE_FEATURE = { may: ["shared", "common"] };

export const ROOMS: readonly Room[] = [
  { folder: "testing", may: [""], node: true },
  { folder: "shared/node", may: ["shared"], node: true },
  { folder: "shared", may: [] },
  { folder: "matrix-core", may: ["shared", "shared/node"], node: true },
  { folder: "desktop-shell/child", may: ["shared"], node: true },
  { folder: "desktop-shell", may: ["shared", "shared/node", "desktop-shell/child"], node: true },
  {
    folder: "composition/core-host",
    may: ["shared", "shared/node", "desktop-shell/child"],
    types: ["matrix-core"],
    node: true,
  },
  { folder: "composition/main", may: ["shared", "shared/node", "desktop-shell", ...MAIN_FEATURES], node: true },
  ...MAIN_FEATURES.map((folder) => ({
    folder,
    may: ["shared", "shared/node", ...MAIN_FEATURES],
    types: ["desktop-shell"],
    node: true,
  })),
  { folder: "common/core", may: ["shared"] },
  { folder: "common/controls", may: ["shared", "common"] },
  { folder: "common/look", may: ["shared", "common"] },
  { folder: "common", may: ["shared", "common"] },
  { folder: "composition/core-port", may: ["shared", "common/core"] },
  { folder: "composition/renderer", may: ["shared", "common", "composition/core-port", "features/shell"] },
  { folder: "features/shell", may: ["shared", "common", "features"] },
  { folder: "features/settings", may: ["shared", "common", "features"] },
  { folder: "features", ...PAGE_FEATURE },
];

const isIn = (path: string, folder: string): boolean =>
  folder === "" || path === folder || path.startsWith(`${folder}/`);
const roomOf = (path: string): Room | undefined => ROOMS.find((room) => isIn(path, room.folder));
const IMPORT =
  /(?:^|\n)\s*(?:import|export)\s+(type\s+)?(?:[^"'`;]*?\sfrom\s+)?["']([^"'\n]+)["']|\bimport\(\s*["']([^"'\n]+)["']\s*\)/g;

/** Whether `importer` (below `src`) may import `target`; a page feature may reach only into its own folder. */
function isAllowed(importer: string, target: string, asType: boolean): boolean {
  const room = roomOf(importer);
  const other = roomOf(target);
  if (room === undefined || other === undefined) return room !== undefined;
  if (room.folder === "features" && other.folder === "features") {
    if (importer.split("/")[1] === target.split("/")[1]) return true;
  } else if (room.folder === other.folder) return true;
  const allowed = asType ? [...room.may, ...(room.types ?? [])] : room.may;
  // The narrowest room decides: "shared" does not open "shared/node", "desktop-shell" opens its child's end.
  return allowed.some(
    (folder) => folder === "" || (isIn(target, folder) && !(other.node && other.folder !== folder && !room.node)),
  );
}

/** One line for each import that breaks the map, given the files below `src`. */
export function brokenRules(source: string): string[] {
  const found: string[] = [];
  for (const name of globSync("**/*.{ts,tsx}", { cwd: source })) {
    const importer = normalize(name).replaceAll("\\", "/");
    const isTest = /\.test\.tsx?$/.test(importer);
    if (isTest || isIn(importer, "testing")) continue;
    for (const [, type, plain, late] of readFileSync(join(source, name), "utf8").matchAll(IMPORT)) {
      const written = plain ?? late ?? "";
      if (written.startsWith(".")) {
        const target = relative(source, resolve(source, dirname(name), written)).replaceAll("\\", "/");
        if (!existsSync(join(source, target.replace(/\?.*$/, ""))))
          found.push(`${importer}: ${written} does not exist`);
        else if (!isAllowed(importer, target, type !== undefined)) found.push(`${importer} may not import ${target}`);
      } else if (!roomOf(importer)?.node && (written.startsWith("node:") || builtinModules.includes(written))) {
        found.push(`${importer} runs in the page and may not import ${written}`);
      }
    }
  }
  return found;
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const found = brokenRules(fileURLToPath(new URL("../src", import.meta.url)));
  for (const line of found) console.error(line);
  process.exitCode = found.length > 0 ? 1 : 0;
}
