import { execFileSync, spawnSync } from "node:child_process";
import { createHash, generateKeyPairSync, type KeyObject } from "node:crypto";
import {
  cpSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { createServer, type Server, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { type FeedKeys, writeFeed } from "../../scripts/feed-signing.ts";
import { canCutPower, openPower } from "../testing/power-cut.ts";
import type { Feed, FeedPackage } from "./feed.ts";
import { FeedManager } from "./feed-manager.ts";
import { ICON_SIZES } from "./linux/desktop-places.ts";
import { LinuxCopies } from "./linux/linux-copies.ts";

/** How many changes of the disk there are still before the power goes, and what hears of it. */
const powerCut = vi.hoisted(() => ({ stepsLeft: Number.POSITIVE_INFINITY, tell: (): void => undefined }));

vi.mock("node:fs/promises", async (original) => {
  const real = await original<typeof import("node:fs/promises")>();
  const changes = ["mkdir", "rename", "rm", "symlink", "writeFile", "link"] as const;
  const stopping = changes.map((name) => {
    const change = real[name] as (...args: readonly unknown[]) => Promise<unknown>;
    const changeOrStop = (...args: readonly unknown[]): Promise<unknown> => {
      // One icon is like another, and there are many.
      if (!`${args[0]}`.includes("/icons/")) powerCut.stepsLeft -= 1;
      if (powerCut.stepsLeft >= 0) return change(...args);
      powerCut.tell();
      return new Promise(() => undefined);
    };
    return [name, changeOrStop];
  });
  return { ...real, ...Object.fromEntries(stopping) };
});

const { publicKey, privateKey } = generateKeyPairSync("ed25519");
const key = publicKey.export({ format: "der", type: "spki" }).toString("base64");

let folder: string;
let home: string;
let copies: LinuxCopies;
let server: Server;
/** What the update server has, by its files' names, or how it answers for one. */
let served: Map<string, Buffer | ((response: ServerResponse) => void)>;
let asked: string[];

beforeEach(async () => {
  // A home may have any name.
  folder = mkdtempSync(join(tmpdir(), `Zoë O'Neil "$x" 100%-`));
  home = join(folder, "talvero");
  copies = new LinuxCopies(home, { data: folder });
  served = new Map();
  asked = [];
  server = createServer(({ url = "" }, response) => {
    const name = url.slice("/talvero/feed/".length);
    asked.push(name);
    const file = served.get(name);
    if (typeof file === "function") file(response);
    else response.writeHead(file ? 200 : 404).end(file);
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
});
afterEach(() => {
  server.close();
  rmSync(folder, { recursive: true });
});

/** The files of a version whose program says its name, and comes up or fails as `exitCode` says. */
const filesOf = (version: string, exitCode = 0): Readonly<Record<string, string>> => ({
  node: `#!/bin/sh\necho ${version}\nexit ${exitCode}\n`,
  "main/main.js": "the same in every version",
  "package.json": JSON.stringify({ version }),
  "resources/launcher.sh": readFileSync(join(import.meta.dirname, "linux/launcher.sh"), "utf8"),
  ...Object.fromEntries(ICON_SIZES.map((size) => [`resources/talvero-${size}.png`, `${size}`])),
});

const sha256 = (bytes: string | Buffer): string => createHash("sha256").update(bytes).digest("hex");

/** Lays a version's files out in a folder, but for those that the package leaves out. */
function unpacked(files: Readonly<Record<string, string>>, leftOut: readonly string[] = []): string {
  const place = mkdtempSync(join(folder, "unpacked-"));
  for (const [path, text] of Object.entries(files)) {
    if (leftOut.includes(path)) continue;
    mkdirSync(dirname(join(place, path)), { recursive: true });
    writeFileSync(join(place, path), text, { mode: 0o755 });
  }
  const list = Object.entries(files).map(([path, text]) => [path, sha256(text)]);
  writeFileSync(join(place, "files.json"), JSON.stringify(Object.fromEntries(list)));
  return place;
}

function serve(file: string, place: string): FeedPackage {
  const bytes = execFileSync("tar", ["-cJ", "-C", place, "."]);
  served.set(file, bytes);
  return { file, size: bytes.length, sha256: sha256(bytes) };
}

function offer(feed: Partial<Feed>, keys: FeedKeys = { key: privateKey }): void {
  const full = { file: "full", size: 1, sha256: "" };
  const file = join(folder, "feed.json");
  writeFeed(file, { channel: "stable", platform: "linux-x64", version: "2.0.0", full, deltas: [], ...feed }, keys);
  served.set("linux-x64-stable.json", readFileSync(file));
}

const managerOf = (version: string, address = `http://127.0.0.1:${(server.address() as AddressInfo).port}`) =>
  new FeedManager({
    settings: { server: address, key, channel: "stable" },
    version,
    platform: "linux-x64",
    copies,
    downloadFile: join(home, "download"),
    startAgain: async () => true,
  });

const versions = (): readonly string[] => readdirSync(join(home, "versions"));
const start = (): string => spawnSync(join(home, "Talvero"), { encoding: "utf8" }).stdout.trim();

/** Installs the first version as its package does. */
async function installFirst(): Promise<void> {
  await copies.add(unpacked(filesOf("1.0.0")));
  await copies.putInForce("1.0.0");
  await copies.cameUp("1.0.0");
}

it("brings the next version by its changes alone, and goes back when that one fails to come up twice", async () => {
  await installFirst();
  const delta = serve("delta", unpacked(filesOf("2.0.0", 1), ["main/main.js"]));
  offer({ deltas: [{ from: "1.0.0", ...delta }] });
  const manager = managerOf("1.0.0");
  const update = await manager.checkForUpdates();
  expect(update).toEqual({ TargetFullRelease: { Version: "2.0.0" }, DeltasToTarget: [{ Version: "2.0.0" }] });
  const told: number[] = [];
  if (update) await manager.downloadUpdate(update, (percent) => told.push(percent));
  expect([told.at(-1), asked, start()]).toEqual([100, ["linux-x64-stable.json", "delta"], "1.0.0"]);
  // The next run finds it waiting.
  expect(managerOf("1.0.0").waiting).toEqual({ Version: "2.0.0" });
  await manager.installAfterExit({ Version: "2.0.0" }, true);
  // The old version's window may have come up only now.
  await copies.cameUp("1.0.0");
  expect([start(), start(), start(), start()]).toEqual(["2.0.0", "2.0.0", "1.0.0", "1.0.0"]);
  expect(await manager.checkForUpdates(), "the one that failed").toBeUndefined();
  expect(versions()).toHaveLength(2);
});

it("keeps a new version that works where the desktop's menu can't be written", async () => {
  await installFirst();
  rmSync(join(folder, "applications"), { recursive: true });
  writeFileSync(join(folder, "applications"), "no folder");
  await copies.add(unpacked(filesOf("2.0.0")));
  await copies.putInForce("2.0.0");
  await expect(copies.cameUp("2.0.0")).rejects.toThrow("EEXIST");
  expect([start(), start(), start()]).toEqual(["2.0.0", "2.0.0", "2.0.0"]);
});

it("takes the whole package when that of the changes doesn't fit, and keeps two versions", async () => {
  await installFirst();
  const delta = serve("delta", unpacked(filesOf("2.0.0"), ["node"]));
  const full = serve("full", unpacked(filesOf("2.0.0")));
  offer({ full, deltas: [{ from: "1.0.0", ...delta }] });
  const manager = managerOf("1.0.0");
  const update = await manager.checkForUpdates();
  if (update) await manager.downloadUpdate(update, () => undefined);
  expect(asked.slice(1)).toEqual(["delta", "full"]);
  await manager.installAfterExit({ Version: "2.0.0" }, false);
  await copies.cameUp("2.0.0");
  expect([start(), versions()]).toEqual(["2.0.0", ["1.0.0", "2.0.0"]]);
  await copies.add(unpacked(filesOf("3.0.0")));
  await copies.putInForce("3.0.0");
  await copies.cameUp("3.0.0");
  expect([start(), versions()]).toEqual(["3.0.0", ["2.0.0", "3.0.0"]]);
});

it.each<[string, Partial<Feed>]>([
  ["an older version", { version: "0.9.9" }],
  ["the same version", { version: "1.0.0" }],
  ["another channel", { channel: "beta" }],
  ["another platform", { platform: "darwin-arm64" }],
  ["something that is no version", { version: "../../2.0.0" }],
])("a feed that offers %s offers nothing", async (_, feed) => {
  offer(feed);
  expect(await managerOf("1.0.0").checkForUpdates()).toBeUndefined();
});

it("trusts nobody but the key", async () => {
  offer({});
  const forged = served.get("linux-x64-stable.json")?.toString().replace("2.0.0", "3.0.0") ?? "";
  served.set("linux-x64-stable.json", Buffer.from(forged));
  await expect(managerOf("1.0.0").checkForUpdates()).rejects.toThrow("signature");
  expect(() => managerOf("1.0.0", "http://updates.example.org")).toThrow("https only");
});

it("follows the feed's keys, each named by the one before, and no others", async () => {
  const [second, third, foreign] = [0, 1, 2].map(() => generateKeyPairSync("ed25519").privateKey) as [
    KeyObject,
    KeyObject,
    KeyObject,
  ];
  offer({}, { key: second, before: privateKey });
  // The third follows the second: copies that know only that one would be lost.
  expect(() => offer({}, { key: third, before: privateKey })).toThrow("signature");
  offer({}, { key: third, before: second });
  offer({}, { key: third, before: privateKey });
  offer({ version: "2.1.0" }, { key: third });
  expect((await managerOf("1.0.0").checkForUpdates())?.TargetFullRelease.Version).toBe("2.1.0");
  // A key that was followed may have got into other hands.
  expect(() => offer({}, { key: second })).toThrow("signature");
  rmSync(join(folder, "feed.json"));
  offer({}, { key: third, before: foreign });
  await expect(managerOf("1.0.0").checkForUpdates()).rejects.toThrow("signature");
});

it("believes no feed that is over two weeks old: a newer one may be kept from the copy", async () => {
  const day = 24 * 60 * 60 * 1000;
  onTestFinished(() => void vi.useRealTimers());
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 13 * day });
  offer({});
  vi.setSystemTime(Date.now() + 13 * day);
  expect(await managerOf("1.0.0").checkForUpdates()).toBeDefined();
  vi.setSystemTime(Date.now() + day);
  await expect(managerOf("1.0.0").checkForUpdates()).rejects.toMatchObject({ kind: "OutdatedFeed" });
});

/** Sends the same bytes until the other side has had enough. */
function sendForEver(response: ServerResponse, bytes: Buffer): void {
  const more = (): void => void response.write(bytes, (error) => error ?? more());
  more();
}

it.each<[string, string, (response: ServerResponse, right: Buffer) => void]>([
  ["other bytes", "isn't what", (response, right) => response.end(Buffer.from(right).fill(1, 9, 12))],
  ["fewer bytes", "isn't what", (response, right) => response.end(right.subarray(1))],
  ["bytes without an end", "isn't what", sendForEver],
  ["another address", "answers with 302", (response) => response.writeHead(302, { location: "elsewhere" }).end()],
])("lays down no package when the server sends %s", async (_, reason, answer) => {
  await installFirst();
  const full = serve("full", unpacked(filesOf("2.0.0")));
  const right = served.get("full") as Buffer;
  served.set("elsewhere", right);
  served.set("full", (response) => answer(response, right));
  offer({ full });
  const manager = managerOf("1.0.0");
  const update = await manager.checkForUpdates();
  await expect(manager.downloadUpdate(update ?? expect.fail(), () => undefined)).rejects.toThrow(reason);
  expect([manager.waiting, versions(), existsSync(join(home, "download"))]).toEqual([undefined, ["1.0.0"], false]);
});

it("lives on where the server closes the connection before the last bytes are written", async () => {
  await installFirst();
  // As many as the way from the socket to the disk holds.
  const bytes = Buffer.alloc(131_072);
  const head = { connection: "close", "content-length": bytes.length };
  served.set("full", (response) => void response.writeHead(200, head).end(bytes));
  offer({ full: { file: "full", size: bytes.length, sha256: sha256(bytes) } });
  const manager = managerOf("1.0.0");
  const update = (await manager.checkForUpdates()) ?? expect.fail();
  // It is no package, which shows only once all of it has come.
  await expect(manager.downloadUpdate(update, () => undefined)).rejects.toThrow("tar");
});

it("reads no feed without an end", async () => {
  served.set("linux-x64-stable.json", (response) => sendForEver(response, Buffer.alloc(10_000, " ")));
  await expect(managerOf("1.0.0").checkForUpdates()).rejects.toThrow("too long");
});

it("leaves what is in force alone when a package is damaged or cut off", async () => {
  await installFirst();
  const damaged = unpacked(filesOf("2.0.0"));
  writeFileSync(join(damaged, "node"), "half a prog");
  await expect(copies.add(damaged)).rejects.toThrow("node is damaged");
  cpSync(damaged, join(home, "versions/2.0.0.part"), { recursive: true });
  await copies.cameUp("1.0.0");
  expect([start(), versions()]).toEqual(["1.0.0", ["1.0.0"]]);
});

it.runIf(canCutPower)("starts after a power cut that follows on its installation", () => {
  const place = unpacked(filesOf("1.0.0"));
  const power = openPower(folder);
  const program = `
    import { LinuxCopies } from ${JSON.stringify(import.meta.resolve("./linux/linux-copies.ts"))};
    const copies = new LinuxCopies(${JSON.stringify(home)}, { data: ${JSON.stringify(folder)} });
    await copies.add(${JSON.stringify(place)});
    await copies.putInForce("1.0.0");
    await copies.cameUp("1.0.0");`;
  const env = { ...process.env, ...power.environment };
  expect(spawnSync(process.execPath, ["--input-type=module", "--eval", program], { env }).status).toBe(0);
  power.cut(folder);
  expect(start()).toBe("1.0.0");
  expect(readFileSync(join(folder, "applications/Talvero.desktop"), "utf8")).toContain("Exec=");
});

it("has one of the two versions whole wherever the power goes during an update, and can begin it again", async () => {
  const archive = join(folder, "archive");
  execFileSync("tar", ["-cJf", archive, "-C", unpacked(filesOf("2.0.0")), "."]);
  const update = async (): Promise<void> => {
    await copies.lay("2.0.0", archive, () => undefined);
    await copies.putInForce("2.0.0");
    await copies.cameUp("2.0.0");
  };
  await installFirst();
  const first = home;
  const seen = new Set<string>();
  for (let steps = 0, isDone = false; !isDone; steps += 1) {
    home = join(folder, `${steps}`);
    cpSync(first, home, { recursive: true, verbatimSymlinks: true });
    copies = new LinuxCopies(home, { data: folder });
    isDone = await new Promise<boolean>((resolve, reject) => {
      Object.assign(powerCut, { stepsLeft: steps, tell: () => resolve(false) });
      update().then(() => resolve(true), reject);
    });
    powerCut.stepsLeft = Number.POSITIVE_INFINITY;
    const left = start();
    seen.add(left);
    copies = new LinuxCopies(home, { data: folder });
    if (left === "1.0.0") await update();
    expect(start(), `after ${steps} steps that left ${left}`).toBe("2.0.0");
  }
  expect([...seen]).toEqual(["1.0.0", "2.0.0"]);
});

it("keeps the newer version that waits when the feed goes back to an older one", async () => {
  await installFirst();
  offer({ version: "3.0.0", full: serve("full", unpacked(filesOf("3.0.0"))) });
  const manager = managerOf("1.0.0");
  await manager.downloadUpdate((await manager.checkForUpdates()) ?? expect.fail(), () => undefined);
  offer({ version: "2.0.0" });
  expect([await manager.checkForUpdates(), manager.waiting]).toEqual([undefined, { Version: "3.0.0" }]);
});

it("neither offers nor starts a waiting version that has gone from the disk", async () => {
  await installFirst();
  const full = serve("full", unpacked(filesOf("2.0.0")));
  offer({ full });
  const manager = managerOf("1.0.0");
  await manager.downloadUpdate((await manager.checkForUpdates()) ?? expect.fail(), () => undefined);
  rmSync(join(home, "versions/2.0.0"), { recursive: true });
  expect(manager.waiting).toBeUndefined();
  await expect(manager.installAfterExit({ Version: "2.0.0" }, true)).rejects.toThrow("any more");
  expect(start()).toBe("1.0.0");
});

/** The file that installs version 2.0.0, whose own installer does what the script says. */
function installerThat(script: string): string {
  const files = { ...filesOf("2.0.0"), node: `#!/bin/sh\n${script}\n` };
  const archive = execFileSync("tar", ["-cJ", "-C", unpacked(files), "."]);
  const head = readFileSync(join(import.meta.dirname, "linux/installer-head.sh"), "utf8");
  const text = head.replace("@VERSION@", "2.0.0").replace("@FIRST_LINE@", `${head.split("\n").length}`);
  const file = join(folder, "Talvero.run");
  writeFileSync(file, Buffer.concat([Buffer.from(text), archive]));
  return file;
}

const run = (installer: string, PATH = process.env.PATH) =>
  spawnSync("/bin/sh", [installer], { env: { PATH, XDG_DATA_HOME: folder }, encoding: "utf8" });

it("says which program it lacks to install itself, and else what stopped it", () => {
  const installer = installerThat("echo there is no room >&2; exit 1");
  const fewPrograms = join(folder, "bin");
  mkdirSync(fewPrograms);
  for (const name of ["uname", "tar"]) symlinkSync(`/usr/bin/${name}`, join(fewPrograms, name));
  expect(run(installer, fewPrograms).stderr).toContain("the package xz-utils");
  expect(run(installer).stderr).toBe("Talvero could not be installed: there is no room\n");
});

it("starts the version that the running one has put in force itself as it ended for the installation", async () => {
  await installFirst();
  await copies.add(unpacked(filesOf("2.0.0")));
  const installer = installerThat(`ln -sfn versions/2.0.0 "$XDG_DATA_HOME/talvero/current"; exit 1`);
  expect(run(installer).stdout).toMatch(/2\.0\.0\n$/);
});

it.each(["current", "current/main"])(
  "takes away an installation that has lost %s and so can't do it itself",
  async (lost) => {
    await installFirst();
    rmSync(join(home, lost), { recursive: true });
    const head = join(import.meta.dirname, "linux/installer-head.sh");
    const env = { ...process.env, XDG_DATA_HOME: folder, XDG_CONFIG_HOME: folder, XDG_CACHE_HOME: folder };
    const removal = spawnSync("sh", [head, "--remove"], { env });
    const left = readdirSync(folder, { recursive: true, encoding: "utf8" });
    expect([removal.status, left.filter((path) => /talvero(\.png|\.desktop)?$/i.test(path))]).toEqual([0, []]);
  },
);
