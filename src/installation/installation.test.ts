import { execFileSync, spawnSync } from "node:child_process";
import { createHash, generateKeyPairSync, sign } from "node:crypto";
import { cpSync, mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { canCutPower, openPower } from "../testing/power-cut.ts";
import type { Feed, FeedPackage } from "./feed.ts";
import { FeedManager } from "./feed-manager.ts";
import { ICON_SIZES } from "./linux/desktop-places.ts";
import { LinuxCopies } from "./linux/linux-copies.ts";

const { publicKey, privateKey } = generateKeyPairSync("ed25519");
const key = publicKey.export({ format: "der", type: "spki" }).toString("base64");

let folder: string;
let home: string;
let copies: LinuxCopies;
let server: Server;
/** What the update server has, by its files' names. */
let served: Map<string, Buffer>;
let asked: string[];

beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "talvero-copies-"));
  home = join(folder, "talvero");
  copies = new LinuxCopies(home, { data: folder });
  served = new Map();
  asked = [];
  server = createServer(({ url = "" }, response) => {
    const name = url.slice("/talvero/feed/".length);
    asked.push(name);
    response.writeHead(served.has(name) ? 200 : 404).end(served.get(name));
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

function offer(feed: Partial<Feed>): void {
  const full = { file: "full", size: 1, sha256: "" };
  const whole: Feed = { channel: "stable", platform: "linux-x64", version: "2.0.0", full, deltas: [], ...feed };
  const text = JSON.stringify(whole);
  const signature = sign(null, Buffer.from(text), privateKey).toString("base64");
  served.set("linux-x64-stable.json", Buffer.from(JSON.stringify({ feed: text, signature })));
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

it("trusts nobody but the key, and no package with other bytes than the feed names", async () => {
  await installFirst();
  const full = serve("full", unpacked(filesOf("2.0.0")));
  offer({ full });
  const manager = managerOf("1.0.0");
  const update = await manager.checkForUpdates();
  served.set("full", Buffer.from(served.get("full") ?? "").fill(1, 9, 12));
  await expect(manager.downloadUpdate(update ?? expect.fail(), () => undefined)).rejects.toThrow("isn't what");
  expect([manager.waiting, versions()]).toEqual([undefined, ["1.0.0"]]);
  const forged = served.get("linux-x64-stable.json")?.toString().replace("2.0.0", "3.0.0") ?? "";
  served.set("linux-x64-stable.json", Buffer.from(forged));
  await expect(manager.checkForUpdates()).rejects.toThrow("signature");
  expect(() => managerOf("1.0.0", "http://updates.example.org")).toThrow("https only");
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
