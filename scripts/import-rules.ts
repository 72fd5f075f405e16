/**
 * The map of the source as data, and the check that holds it: which folder may import which, that no files import one
 * another in a circle, and that a logger is named after its module. Imports are resolved first, so that a relative path
 * cannot slip by; a type import passes where the importing folder may know the other's types.
 */
import { existsSync, globSync, readFileSync } from "node:fs";
import { builtinModules } from "node:module";
import { dirname, join, normalize, relative, resolve } from "node:path";
import { fileURLToPath } from "node:url";

interface Area {
  /** The area's folder below `src`. The first area that holds a file is the file's. */
  readonly folder: string;
  /** What lives there. */
  readonly what: string;
  readonly may: readonly string[];
  readonly types?: readonly string[];
  /** Whether its code runs in Node. Code of the page may import no Node module and use none of Node's globals. */
  readonly node?: boolean;
}

const MAIN_FEATURES = {
  "features/system-start": "the one start per data folder, start settings, start at login, tray",
  "features/updates": "the app's own updates",
  "features/diagnostics": "crash dumps, system facts and the log of a problem report",
  "features/notifications": "desktop notifications with their replies",
};
const MAIN_FEATURE_FOLDERS = Object.keys(MAIN_FEATURES);

/** The Matrix core's folders from top to bottom: each may import those below it. The core's other files are below them all. */
const CORE_FOLDERS = {
  module: "the module that the core host loads",
  account: "the account on this computer: signing in, its files, and its session, which puts together all that follows",
  search: "finding messages, people and rooms",
  inbox: "what calls the reader: unread rooms, mentions and alerts, and how a room is silenced",
  composer: "the message box of an open timeline",
  timeline: "the rows of rooms and threads, and what is done to messages",
  people: "profiles, members, presence and the reader's own status",
  crypto: "the end-to-end encryption: keys, devices, verification and recovery",
  rooms: "the reader's rooms, conversations and spaces, with their lists",
  attention: "what waits for the reader in a room, by their push rules",
  sending: "the outbox: messages and files on their way out",
  media: "pictures and files: how they are loaded, kept, fitted and opened",
  app: "what belongs to no account: settings, emoji, and where the reader was",
  gifs: "the service that GIFs come from",
  events: "what the stored events say of messages, people and rights",
  sync: "the answers of the homeserver on their way into the store, and the reader's own changes",
  session: "what all of the above are handed: the line to the homeserver, and the feed of changes",
  text: "the text of messages, read and written",
  storage: "the databases with their tables",
  secrets: "the master key, and what it seals",
};

/** The map of the source: every folder that has rules of its own, the narrower ones first. */
const AREAS: readonly Area[] = [
  {
    folder: "testing",
    what: "the scripted core, the stub bridge, the drivers of homeserver, page and app; for tests only",
    may: [""],
    node: true,
  },
  { folder: "shared/node", what: "daily log files and disk space", may: ["shared"], node: true },
  {
    folder: "shared",
    what: "what runs anywhere: the records and the request table of the core port, log, errors, message markup, looks",
    may: [],
  },
  {
    folder: "matrix-core",
    what: "everything that speaks Matrix, with its stores and secrets",
    may: ["shared", "shared/node"],
    node: true,
  },
  {
    folder: "desktop-shell/child",
    what: "a child process's end of its channel and ports",
    may: ["shared"],
    node: true,
  },
  {
    folder: "desktop-shell",
    what: "windows, pages, ports, tray, notifications and file dialogues on an installed browser engine",
    may: ["shared", "shared/node", "desktop-shell/child"],
    node: true,
  },
  {
    folder: "installation",
    what: "the versions of an installed copy on the disk, and the signed feed that newer ones come from",
    may: ["shared", "shared/node"],
    node: true,
  },
  {
    folder: "composition/installer",
    what: "the program that installs a Linux package and removes it",
    may: ["shared", "shared/node", "installation", "features/system-start", "composition/main"],
    node: true,
  },
  {
    folder: "composition/core-host",
    what: "the process that loads the Matrix core and answers the page",
    may: ["shared", "shared/node", "desktop-shell/child"],
    types: ["matrix-core"],
    node: true,
  },
  {
    folder: "composition/main",
    what: "the main process: its start, its windows and its one stop",
    may: ["shared", "shared/node", "desktop-shell", "installation", ...MAIN_FEATURE_FOLDERS],
    node: true,
  },
  ...Object.entries(MAIN_FEATURES).map(([folder, what]) => ({
    folder,
    what: `the main process's part: ${what}`,
    may: ["shared", "shared/node", ...MAIN_FEATURE_FOLDERS],
    types: ["desktop-shell", "installation"],
    node: true,
  })),
  {
    folder: "common/core",
    what: "the interface `Core` that the page calls, and the page's stores",
    may: ["shared"],
  },
  {
    folder: "common/controls",
    what: "the controls kit: buttons, dialogues, menus, fields, avatars, message text, the editor",
    may: ["shared", "common"],
  },
  { folder: "common/look", what: "the root's theme and base styles, for both pages", may: ["shared", "common"] },
  {
    folder: "composition/core-port",
    what: "the page's end of the core port, which implements `Core`",
    may: ["shared", "common/core"],
  },
  {
    folder: "composition/startup",
    what: "the page of the start-up window",
    may: ["shared", "common"],
  },
  {
    folder: "composition/renderer",
    what: "the start of the main window's page and its links to the main process",
    may: ["shared", "common", "composition/core-port", "features/shell"],
  },
  {
    folder: "features/shell",
    what: "the window's frame and workspace, which compose the other features",
    may: ["shared", "common", "features"],
  },
  { folder: "features/settings", what: "the reader's settings", may: ["shared", "common", "features"] },
  {
    folder: "features",
    what: "one folder a feature of the page; a view of another feature comes in as an input",
    may: ["shared", "common"],
  },
];

const isIn = (path: string, folder: string): boolean =>
  folder === "" || path === folder || path.startsWith(`${folder}/`);
const areaOf = (path: string): Area | undefined => AREAS.find((area) => isIn(path, area.folder));
/** An import or export of another file: whether it is of types alone, and the path, or the path of a late one. */
export const IMPORT =
  /(?:^|\n)\s*(?:import|export)\s+(type\s+)?(?:[^"'`;]*?\sfrom\s+)?["']([^"'\n]+)["']|\bimport\(\s*["']([^"'\n]+)["']\s*\)/g;

/** How far down in the Matrix core a file lies. A folder that the map doesn't name yet lies above all others. */
function depthInCore(path: string): number {
  const [, folder = "", inner] = path.split("/");
  const folders = Object.keys(CORE_FOLDERS);
  return inner === undefined ? folders.length : folders.indexOf(folder);
}

/** Whether `importer` (below `src`) may import `target`; a page feature may reach only into its own folder. */
function isAllowed(importer: string, target: string, asType: boolean): boolean {
  const area = areaOf(importer);
  const other = areaOf(target);
  if (area === undefined || other === undefined) return area !== undefined;
  if (area.folder === "features" && other.folder === "features") {
    if (importer.split("/")[1] === target.split("/")[1]) return true;
  } else if (area.folder === other.folder) {
    return area.folder !== "matrix-core" || depthInCore(importer) <= depthInCore(target);
  }
  const allowed = asType ? [...area.may, ...(area.types ?? [])] : area.may;
  // The narrowest area decides: "shared" does not open "shared/node", "desktop-shell" opens its child's end.
  return allowed.some(
    (folder) => folder === "" || (isIn(target, folder) && !(other.node && other.folder !== folder && !area.node)),
  );
}

/** Who may change something on the homeserver without an errand, and why nothing of it is lost. */
const WRITERS: Readonly<Record<string, string>> = {
  "matrix-core/session/errands.ts": "the errands themselves",
  "matrix-core/sending/outbox.ts": "messages, which have a table of their own",
  "matrix-core/people/status-spreading.ts": "the reader's status, which is kept with its time until others have it",
  "matrix-core/people/room-profiles.ts":
    "names that the homeserver has written over, which are noted until they are back",
  "matrix-core/rooms/arrivals.ts": "joins that nobody has asked for, which each start looks for anew",
};
const WRITER = /\bwriting\(/;

const LOGGER = /\bnew Logger\("([^"]+)"/g;

/**
 * One line for each way round a circle of imports, of types too. Two files that need the same type take it from a third
 * one, or from the one of them that needs less.
 */
function circlesIn(imports: ReadonlyMap<string, readonly string[]>): string[] {
  const found: string[] = [];
  const way: string[] = [];
  const done = new Set<string>();
  const follow = (file: string): void => {
    if (way.includes(file)) found.push(`imports go round: ${[...way.slice(way.indexOf(file)), file].join(" > ")}`);
    if (way.includes(file) || done.has(file)) return;
    way.push(file);
    for (const imported of imports.get(file) ?? []) follow(imported);
    way.pop();
    done.add(file);
  };
  for (const file of imports.keys()) follow(file);
  return found;
}

/** One line for each thing that breaks the rules, given the files below `src`. */
function brokenRules(source: string): string[] {
  const found: string[] = [];
  const imports = new Map<string, string[]>();
  for (const name of globSync("**/*.{ts,tsx}", { cwd: source })) {
    const importer = normalize(name).replaceAll("\\", "/");
    const isTest = /\.test\.tsx?$/.test(importer);
    if (isTest || isIn(importer, "testing")) continue;
    const text = readFileSync(join(source, name), "utf8");
    const imported: string[] = [];
    imports.set(importer, imported);
    for (const [, type, plain, late] of text.matchAll(IMPORT)) {
      const written = plain ?? late ?? "";
      if (written.startsWith(".")) {
        const target = relative(source, resolve(source, dirname(name), written)).replaceAll("\\", "/");
        imported.push(target);
        if (!existsSync(join(source, target.replace(/\?.*$/, ""))))
          found.push(`${importer}: ${written} does not exist`);
        else if (!isAllowed(importer, target, type !== undefined)) found.push(`${importer} may not import ${target}`);
      } else if (!areaOf(importer)?.node && (written.startsWith("node:") || builtinModules.includes(written))) {
        found.push(`${importer} runs in the page and may not import ${written}`);
      }
    }
    if (WRITER.test(text) && !(importer in WRITERS) && importer !== "matrix-core/session/session-context.ts")
      found.push(`${importer} may change something on the homeserver only by an errand`);
    const module = importer.replace(/\.tsx?$/, "");
    for (const [, category] of text.matchAll(LOGGER)) {
      if (category !== module) found.push(`${importer}: its logger is named "${category}"`);
    }
  }
  return [...found, ...circlesIn(imports)];
}

/** One line for each folder of Node code that the check of the page's types still reads. */
function unguardedFolders(config: string): string[] {
  const { exclude } = JSON.parse(readFileSync(config, "utf8")) as { readonly exclude: readonly string[] };
  return AREAS.filter(({ folder, node }) => node && !exclude.some((path) => isIn(`src/${folder}`, path))).map(
    ({ folder }) => `${config}: src/${folder} runs in Node and is not excluded`,
  );
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const root = fileURLToPath(new URL("..", import.meta.url));
  const found = [...brokenRules(join(root, "src")), ...unguardedFolders(join(root, "tsconfig.page.json"))];
  for (const line of found) console.error(line);
  process.exitCode = found.length > 0 ? 1 : 0;
}
