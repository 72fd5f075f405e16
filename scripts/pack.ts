/*
 * Gathers the built app, the running Node and the packages kept beside the bundles in a temporary
 * folder, lists the files with their digests, and packs that folder into an archive. The archive
 * behind a shell script makes the installer. With a feed, the archive also stays as the full
 * package, and comparing its file list with that of the version offered before yields a smaller
 * package of changes. The feed is written last, when the packages that it newly names exist.
 */
import { execFileSync } from "node:child_process";
import { createHash } from "node:crypto";
import {
  cpSync,
  existsSync,
  globSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { extname, join } from "node:path";
import { fileURLToPath } from "node:url";
import sharp from "sharp";
import { markUrl } from "../src/common/look/product-mark.ts";
import {
  TRAY_ICON_FILE,
  TRAY_ICON_SIZE,
  WINDOW_ICON_FILES,
  WINDOW_ICON_SIZE,
} from "../src/composition/main/window-icons.ts";
import { type Feed, type FeedPackage, feedFile } from "../src/installation/feed.ts";
import { FILE_LIST, type FileList } from "../src/installation/file-list.ts";
import type { PackedSettings } from "../src/installation/interface.ts";
import { ICON_SIZES } from "../src/installation/linux/desktop-places.ts";
import { present } from "../src/shared/core-port/present.ts";
import { type FeedKeys, feedIn, publicKeyOf, writeFeed } from "./feed-signing.ts";
import { KEPT_PACKAGES } from "./kept-packages.ts";

const ROOT = fileURLToPath(new URL("..", import.meta.url));
const PLATFORM = "linux-x64";
const APP_FOLDERS = ["main", "bridge", "renderer", "matrix-core"];
/** What a package brings for those who write programs with it. */
const ONLY_FOR_WRITERS = [".ts", ".map", ".md"];

interface PackOptions {
  readonly version: string;
  /**
   * The folder for what is made. With a feed it is the folder that the update server offers: it keeps the older packages,
   * and the newest of them is what the package of changes starts from.
   */
  readonly folder: string;
  /** None makes a copy that doesn't update itself. */
  readonly feed?: (FeedKeys & { readonly server: string; readonly channel: string }) | undefined;
  readonly reportAccount?: string | undefined;
}

/** Packs the built app into one file that installs itself, and into the feed's packages; gives that file's path. */
export async function pack({ version, folder, feed, reportAccount }: PackOptions): Promise<string> {
  mkdirSync(folder, { recursive: true });
  const stage = mkdtempSync(join(folder, ".stage-"));
  try {
    // Only the public half of the key goes into the package. Without a feed, updates stays
    // undefined.
    const updates = feed && { server: feed.server, channel: feed.channel, key: publicKeyOf(feed.key) };
    await fillStage(stage, present({ version, updates, reportAccount }));
    const whole = join(folder, `talvero-${version}-${PLATFORM}.tar.xz`);
    archive(stage, whole, ["."]);
    const installer = join(folder, `Talvero-${version}-${PLATFORM}.run`);
    const head = readFileSync(join(ROOT, "src/installation/linux/installer-head.sh"), "utf8");
    // The archive starts on the line after the script's last one. A script of 40 lines that ends
    // in a line break splits into 41 parts, and 41 is the line where the archive begins. So the
    // script must end in a line break, and the version must not hold one.
    const text = head.replace("@VERSION@", version).replace("@FIRST_LINE@", `${head.split("\n").length}`);
    writeFileSync(installer, Buffer.concat([Buffer.from(text), readFileSync(whole)]), { mode: 0o755 });
    // The feed names the whole archive, and the next pack reads its file list, so it stays;
    // without a feed the installer already holds it all.
    if (feed) offer({ version, folder, channel: feed.channel, keys: feed, stage, whole });
    else rmSync(whole);
    return installer;
  } finally {
    rmSync(stage, { recursive: true, force: true });
  }
}

/** Lays out the version as it will lie on the reader's disk. */
async function fillStage(stage: string, settings: PackedSettings): Promise<void> {
  // The Node that runs this script is the one that ships, so packing has to run on the platform
  // named in PLATFORM.
  cpSync(process.execPath, join(stage, "node"));
  for (const name of APP_FOLDERS) cpSync(join(ROOT, "dist", name), join(stage, name), { recursive: true });
  copyLicences(join(stage, "licences"));
  for (const name of withTheirOwn(KEPT_PACKAGES)) {
    cpSync(join(ROOT, "node_modules", name), join(stage, "node_modules", name), {
      recursive: true,
      filter: (path) => !ONLY_FOR_WRITERS.includes(extname(path)),
    });
  }
  await writeResources(join(stage, "resources"));
  writeFileSync(join(stage, "package.json"), JSON.stringify({ name: "talvero", type: "module", ...settings }));
  // This comes last, as a file added after it would be missing from the list. The list doesn't
  // name itself, since it is written only afterwards.
  const files = globSync("**/*", { cwd: stage }).filter((path) => statSync(join(stage, path)).isFile());
  const list = files.sort().map((path) => [path, digestOf(join(stage, path))]);
  writeFileSync(join(stage, FILE_LIST), JSON.stringify(Object.fromEntries(list)));
}

/** The packages and all that they need on this platform, which are those that are installed. */
function withTheirOwn(names: readonly string[]): ReadonlySet<string> {
  const found = new Set(names);
  // A set also visits what is added while it is walked, so the loop reaches the dependencies of
  // dependencies. Names already in it are not added again, which ends circles.
  for (const name of found) {
    const description = readFileSync(join(ROOT, "node_modules", name, "package.json"), "utf8");
    const { dependencies, optionalDependencies } = JSON.parse(description);
    for (const other of Object.keys({ ...dependencies, ...optionalDependencies }))
      if (existsSync(join(ROOT, "node_modules", other))) found.add(other);
  }
  return found;
}

/** Everything that is built in comes with the words of its licence. */
function copyLicences(folder: string): void {
  cpSync(join(ROOT, "licences"), folder, { recursive: true });
  const lock = readFileSync(join(ROOT, "node_modules/.package-lock.json"), "utf8");
  const { packages } = JSON.parse(lock) as { packages: Record<string, { dev?: boolean }> };
  for (const [path, { dev }] of Object.entries(packages)) {
    if (dev) continue;
    const files = readdirSync(join(ROOT, path));
    const licences = files.filter((name) => /^(licen[cs]e|notice|copying)/i.test(name));
    // A package without such a file must have a README.md, or the copy throws and packing stops.
    // Only the first node_modules/ is cut from the path, so node_modules/a/node_modules/b lands in
    // a/node_modules/b.
    for (const name of licences.length > 0 ? licences : ["README.md"])
      cpSync(join(ROOT, path, name), join(folder, path.replace("node_modules/", ""), name));
  }
}

async function writeResources(folder: string): Promise<void> {
  mkdirSync(folder);
  cpSync(join(ROOT, "src/installation/linux/launcher.sh"), join(folder, "launcher.sh"));
  const mark = Buffer.from(decodeURIComponent(markUrl.slice(markUrl.indexOf(",") + 1)));
  for (const size of ICON_SIZES)
    await sharp(mark, { density: (72 * size) / 128 })
      .resize(size, size)
      .png()
      .toFile(join(folder, `talvero-${size}.png`));
  const face = (name: string): string => join(ROOT, `src/common/controls/marks/app-icons/${name}.png`);
  // Two of these start from pictures that the loop above has just written, so ICON_SIZES must
  // contain 256 and 32.
  for (const [picture, file, size] of [
    [join(folder, "talvero-256.png"), WINDOW_ICON_FILES.Flat, WINDOW_ICON_SIZE],
    [face("default"), WINDOW_ICON_FILES.Default, WINDOW_ICON_SIZE],
    [face("dark"), WINDOW_ICON_FILES.Dark, WINDOW_ICON_SIZE],
    [join(folder, "talvero-32.png"), TRAY_ICON_FILE, TRAY_ICON_SIZE],
  ] as const) {
    // A picture that isn't square gets transparent edges. The output is bare pixels without a
    // header, so whoever reads it must know the size already.
    const square = sharp(picture).resize(size, size, { fit: "contain", background: "#0000" });
    writeFileSync(join(folder, file), await square.ensureAlpha().raw().toBuffer());
  }
}

const digestOf = (path: string): string => createHash("sha256").update(readFileSync(path)).digest("hex");

function archive(stage: string, target: string, paths: readonly string[]): void {
  const owner = ["--owner=0", "--group=0", "--numeric-owner", "--sort=name"];
  const args = ["-c", "--use-compress-program=xz -T0", "-f", target, ...owner, "-C", stage, "--", ...paths];
  execFileSync("tar", args, { stdio: ["ignore", "ignore", "inherit"] });
}

interface Offer {
  readonly version: string;
  readonly folder: string;
  readonly channel: string;
  readonly keys: FeedKeys;
  readonly stage: string;
  readonly whole: string;
}

/** Has the folder's feed offer the version, with a package of what has changed since the one that it offered. */
function offer({ version, folder, channel, keys, stage, whole }: Offer): void {
  const file = join(folder, feedFile(PLATFORM, channel));
  const before = feedIn(file, keys);
  const deltas: Feed["deltas"][number][] = [];
  // Packing the first version, or the same one again, gives no package of changes.
  if (before !== undefined && before.version !== version) {
    const old = filesOf(join(folder, before.full.file));
    const now = JSON.parse(readFileSync(join(stage, FILE_LIST), "utf8")) as FileList;
    // A new path has no old digest and so counts as changed. A path that is gone is only absent
    // from the new list, which is why the list goes along. As the list doesn't name itself, it has
    // to be added to the paths.
    const changed = Object.keys(now).filter((path) => now[path] !== old[path]);
    const delta = join(folder, `talvero-${version}-${PLATFORM}-from-${before.version}.tar.xz`);
    archive(stage, delta, [FILE_LIST, ...changed]);
    deltas.push({ from: before.version, ...described(delta) });
  }
  writeFeed(file, { channel, platform: PLATFORM, version, full: described(whole), deltas }, keys);
}

/** Has a folder's feed be believed for another two weeks; gives the version that it offers. */
export function renewFeed(folder: string, channel: string, keys: FeedKeys): string {
  const file = join(folder, feedFile(PLATFORM, channel));
  const feed = feedIn(file, keys);
  if (feed === undefined) throw new Error(`there is no feed to renew: ${file}`);
  writeFeed(file, feed, keys);
  return feed.version;
}

const described = (path: string): FeedPackage => ({
  file: path.slice(path.lastIndexOf("/") + 1),
  size: statSync(path).size,
  sha256: digestOf(path),
});

function filesOf(archivePath: string): FileList {
  // The whole archive was made from ".", so its members begin with ./ and the name must too. The
  // output may reach 64 MiB; beyond that the call throws.
  const text = execFileSync("tar", ["-xJOf", archivePath, `./${FILE_LIST}`], { encoding: "utf8", maxBuffer: 1 << 26 });
  return JSON.parse(text) as FileList;
}
