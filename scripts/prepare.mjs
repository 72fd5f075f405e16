/**
 * Makes a fresh clone ready and runs one task in it: `--start`, `--test`, `--package`, `--try` or `--bench`. Written with what
 * Node 18 brings, since nothing else is there yet. When all is in place it only starts the task.
 */
import { spawn, spawnSync } from "node:child_process";
import { existsSync, readdirSync, readFileSync } from "node:fs";
import { delimiter, dirname, join } from "node:path";
import { fileURLToPath } from "node:url";

const root = join(dirname(fileURLToPath(import.meta.url)), "..");
const isWindows = process.platform === "win32";

/**
 * Any one of these on the path will do; when none is there, the package that ENGINE names is
 * installed.
 */
const BROWSERS = ["chromium", "chromium-browser", "google-chrome-stable", "google-chrome", "microsoft-edge-stable"];
const ENGINE = { what: "a Chromium browser", package: "chromium", isThere: hasEngine };
const FONT = { what: "a colour emoji font", package: "fonts-noto-color-emoji", isThere: hasEmojiFont };
const BUS = { what: "a message bus", package: "dbus", isThere: () => isOnPath("dbus-run-session") };
const KEYRING = { what: "a keyring", package: "gnome-keyring", isThere: () => isOnPath("gnome-keyring-daemon") };
const XZ = { what: "xz, which packs", package: "xz-utils", isThere: () => isOnPath("xz") };
/**
 * The order counts: `--try` takes the last entry alone by `slice(-1)`, so debootstrap has to stay
 * at the end.
 */
const ONLY_FOR_TESTS = [
  { what: "a virtual display", package: "xvfb", isThere: () => isOnPath("Xvfb") },
  { what: "a window manager", package: "openbox", isThere: () => isOnPath("openbox") },
  { what: "xdotool, which looks for windows", package: "xdotool", isThere: () => isOnPath("xdotool") },
  {
    what: "debootstrap, which sets up the test homeserver",
    package: "debootstrap",
    isThere: () => isOnPath("debootstrap"),
  },
];

/** What each task runs, and what it needs of the system. */
const TASKS = {
  "--start": { script: "start.ts", needs: hasSession() ? [ENGINE, FONT] : [ENGINE, FONT, BUS, KEYRING] },
  "--test": { script: "test.ts", needs: [ENGINE, FONT, BUS, KEYRING, XZ, ...ONLY_FOR_TESTS] },
  "--package": { script: "package.ts", needs: [XZ] },
  "--try": { script: "try.ts", needs: [ENGINE, FONT, BUS, ...ONLY_FOR_TESTS.slice(-1)] },
  "--bench": { script: "bench.ts", needs: [ENGINE, FONT, BUS, KEYRING, XZ, ...ONLY_FOR_TESTS] },
};

/**
 * Looks for a file of exactly this name. The two sbin folders are added because an ordinary user's
 * PATH often lacks them. An empty entry is skipped, since `join("", "xz")` would look in the
 * working directory.
 */
function isOnPath(command) {
  const folders = [...(process.env.PATH ?? "").split(delimiter), "/usr/sbin", "/sbin"];
  return folders.some((folder) => folder !== "" && existsSync(join(folder, command)));
}

/**
 * Any value of TALVERO_ENGINE counts as an engine; whether something lies at that place isn't
 * checked here.
 */
function hasEngine() {
  if (process.platform !== "linux" || process.env.TALVERO_ENGINE) return true;
  return BROWSERS.some(isOnPath);
}

function hasEmojiFont() {
  if (process.platform !== "linux") return true;
  // What is printed decides, not the exit code: fc-list also ends well when no font matches. 1f600
  // is the code point of a grinning face. Without output the length is 0 or undefined, and both
  // give false.
  if (isOnPath("fc-list")) return spawnSync("fc-list", [":color=true:charset=1f600"]).stdout?.length > 0;
  return existsSync("/usr/share/fonts/truetype/noto/NotoColorEmoji.ttf");
}

/** Whether this run stands in a desktop session whose bus leads to a keyring, of whichever make; else it gets its own. */
function hasSession() {
  // Runs while TASKS is being built, so for whichever task was asked, and before any package is
  // installed.
  if (process.platform !== "linux") return true;
  if (!process.env.DBUS_SESSION_BUS_ADDRESS) return false;
  const bus = ["--session", "--print-reply", "--dest=org.freedesktop.DBus", "/org/freedesktop/DBus"];
  // The first list holds the services that run now, the second those the bus can start on demand;
  // a keyring in either is enough. Where dbus-send is missing, `stdout` is null and the answer is
  // false.
  return ["ListNames", "ListActivatableNames"].some((list) =>
    spawnSync("dbus-send", [...bus, `org.freedesktop.DBus.${list}`]).stdout?.includes("org.freedesktop.secrets"),
  );
}

/** Whether the installed packages are those of the lock file. */
function packagesAreThere() {
  const read = (path) => JSON.parse(readFileSync(join(root, path), "utf8")).packages;
  try {
    const there = read("node_modules/.package-lock.json");
    // The entry with the empty path is the project itself, which npm's list inside node_modules
    // leaves out. An optional package may be absent, such as a binary for another system, but one
    // that is there in another version still means a new install.
    return Object.entries(read("package-lock.json")).every(
      ([path, { version, optional }]) =>
        path === "" || there[path]?.version === version || (optional && there[path] === undefined),
    );
  } catch {
    // Also the way of a fresh clone, where node_modules doesn't exist yet and reading fails.
    return false;
  }
}

/**
 * True only for exit code 0: a program that can't be started or that a signal ended has the status
 * null. `more` comes last, so it can replace `stdio`.
 */
function run(command, args, more = {}) {
  return spawnSync(command, args, { cwd: root, stdio: "inherit", ...more }).status === 0;
}

/**
 * Never returns, which is why callers can write `?? giveUp(...)` where a value is expected.
 */
function giveUp(sentence) {
  console.error(sentence);
  process.exit(1);
}

function installPackages() {
  console.log("Installing packages (once)...");
  const quiet = ["--ignore-scripts", "--no-audit", "--no-fund", "--loglevel=error"];
  // On Windows npm is a command script, which can't be started without a shell.
  if (!run("npm", ["ci", ...quiet], { shell: isWindows })) giveUp("The packages could not be installed: see above.");
}

function installFromSystem(missing) {
  const names = missing.map((need) => need.package);
  // Where there is no `getuid`, as on Windows, this is undefined and so counts as not being root.
  if (process.getuid?.() !== 0 || !isOnPath("apt-get")) {
    const whats = missing.map((need) => `${need.what} (Debian's package ${need.package})`);
    giveUp(`Talvero needs ${whats.join(", ")}: please install ${missing.length > 1 ? "them" : "it"} and try again.`);
  }
  console.log(`Installing ${names.join(", ")} (once)...`);
  // apt-get gets no standard input below, so a package that asked something while installing could
  // get no answer.
  const env = { ...process.env, DEBIAN_FRONTEND: "noninteractive" };
  const stdio = ["ignore", "ignore", "inherit"];
  // Its result is not looked at: the install may still succeed with the package lists already
  // there, and it reports its own failure.
  run("apt-get", ["update", "-qq"], { env, stdio });
  if (!run("apt-get", ["install", "-y", "-qq", "--no-install-recommends", ...names], { env, stdio })) {
    giveUp(`apt-get could not install ${names.join(", ")}: see above.`);
  }
}

/** The Node that comes with the packages; the machine's own may be older. */
function ownNode() {
  const folder = join(root, "node_modules");
  const name = isWindows ? "node.exe" : "node";
  // Matches folders such as `node-linux-x64` or `node-bin-darwin-arm64`, and takes the first that
  // really holds the program.
  const found = readdirSync(folder)
    .filter((entry) => /^node-(bin-)?(linux|darwin|win)-/.test(entry))
    .map((entry) => join(folder, entry, "bin", name))
    .find(existsSync);
  return found ?? giveUp(`Talvero has no Node.js for ${process.platform} on ${process.arch}.`);
}

const [task = "", ...rest] = process.argv.slice(2);
const { script, needs } = TASKS[task] ?? giveUp(`What to do? ${Object.keys(TASKS).join(", ")}`);
if (task === "--try" && process.getuid?.() !== 0) giveUp("`npm run try` starts a homeserver, which only root can do.");
// Has to come before `ownNode`, which reads node_modules and would throw without it.
if (!packagesAreThere()) installPackages();
const missing = needs.filter((need) => !need.isThere());
if (missing.length > 0) installFromSystem(missing);

const node = ownNode();
/**
 * The packages' Node and tools come first, so that a script calling `node`, `tsc` or `vitest` by
 * name gets these and not the machine's.
 */
const path = [dirname(node), join(root, "node_modules", ".bin"), process.env.PATH].join(delimiter);
const child = spawn(node, [join(root, "scripts", script), ...rest], {
  cwd: root,
  stdio: "inherit",
  env: { ...process.env, PATH: path },
});
// With a listener the signal no longer ends this process, so it stays until the child has ended
// and can pass on its exit code.
for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"]) process.on(signal, () => child.kill(signal));
// After a signal the code is null, which is told as 1.
child.on("exit", (code, signal) => process.exit(signal ? 1 : (code ?? 1)));
