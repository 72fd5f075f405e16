/*
 * Drives packed builds of the app on a test desktop, from the first install through updates to the
 * removal. Two versions are packed once into a feed folder that a local server offers, and a test
 * chooses the version on offer by copying a saved feed file into place. The variables that steer
 * the server, and the install folder, are shared by the tests, so they can't run side by side.
 * Pages are reached through the port file that the running browser writes.
 */
import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import {
  copyFileSync,
  existsSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { createServer, type Server } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import dbus from "dbus-native";
import type { Page } from "playwright-core";
import { afterAll, beforeAll, beforeEach, expect, inject, it, onTestFinished } from "vitest";
import { pack } from "../../scripts/pack.ts";
import { X11Display } from "../desktop-shell/linux/x11-display.ts";
import type { PageBridge } from "../shared/bridge/page-bridge.ts";
import { openTestDesktop, type TestDesktop } from "../testing/desktop.ts";
import { drivenPage } from "../testing/driven-page.ts";
import { newAccount } from "../testing/homeserver.ts";
import { type InstallPlace, newFeedKey, openInstallPlace } from "../testing/install-place.ts";
import { until } from "../testing/shell-run.ts";
import { signIn } from "../testing/sign-in.ts";

declare const talvero: PageBridge;

/**
 * Both limits are in bytes and exclusive: a file of exactly this size fails.
 */
const LARGEST_PACKAGE = 60_000_000;
const LARGEST_CHANGE = 5_000_000;
/** The start has the patience for it, however long a busy machine takes to find its window. */
const FEED_WAITS_MS = 3000;

let folder: string;
let desktop: TestDesktop;
let place: InstallPlace;
let installer: string;
let server: Server;
/** How the update server answers for the package of changes, and what it waits for before it gives the feed. */
let changes: "Missing" | "Slow" = "Missing";
let feedMayGo: Promise<void> = Promise.resolve();

const at = (...path: readonly string[]): string => join(folder, ...path);
/**
 * The link's own text, such as "versions/1.0.0", not a resolved path. It throws where nothing is
 * installed.
 */
const versionInForce = (): string => readlinkSync(at("data/talvero/current"));

/** The feed's folder as an update server offers it. */
async function openUpdateServer(): Promise<string> {
  server = createServer(async ({ url = "" }, response) => {
    const name = url.slice("/talvero/feed/".length);
    // Only the feed file waits for the gate, and for 3000 ms at most, so a gate that a test never
    // opens can't hold a start for good.
    if (name.endsWith(".json")) await Promise.race([feedMayGo, sleep(FEED_WAITS_MS)]);
    const isChanges = name.includes("-from-");
    response.writeHead(isChanges && changes === "Missing" ? 404 : 200);
    const bytes = readFileSync(at("feed", name));
    // Changes go out in up to 30 pieces with 300 ms after each, about 9 seconds in all, which
    // leaves time to see the download's percentage. For 3,000,000 bytes a piece is 100,000. The
    // whole package goes in one piece.
    const pieces = isChanges ? 30 : 1;
    const length = Math.ceil(bytes.length / pieces);
    for (let sent = 0; sent < bytes.length; sent += length) {
      response.write(bytes.subarray(sent, sent + length));
      if (isChanges) await sleep(300);
    }
    response.end();
  });
  // Port 0 lets the system choose a free one, which can be read only once the server listens.
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "talvero-updating-"));
  desktop = await openTestDesktop();
  Object.assign(process.env, desktop.environment);
  place = openInstallPlace(folder, desktop);
  // The quickest packing: it is a fifth larger.
  process.env.XZ_OPT = "-0";
  const feed = { server: await openUpdateServer(), channel: "stable", key: newFeedKey() };
  installer = await pack({ version: "1.0.0", folder: at("feed"), feed });
  // The next packing writes the same feed file again, so each state is copied aside: this one
  // offers 1.0.0, the later one 2.0.0. The order matters too, as the second packing must leave a
  // package of changes from the first.
  copyFileSync(at("feed/linux-x64-stable.json"), at("first-feed"));
  await pack({ version: "2.0.0", folder: at("feed"), feed });
  copyFileSync(at("feed/linux-x64-stable.json"), at("second-feed"));
});

/** Takes the installed Talvero away, if there is one, and gives how that ended. */
const remove = () =>
  existsSync(at("data/talvero")) && spawnSync(installer, ["--remove"], { env: place.environment }).status;

// Each test begins without an install, a configuration or the slow browser, and with the package
// of changes missing.
beforeEach(() => {
  remove();
  rmSync(at("config"), { recursive: true, force: true });
  rmSync(at("slow-engine"), { force: true });
  changes = "Missing";
});
// The removal runs the installer, which needs the place's environment and the files in the folder,
// so it comes first and the folder goes last.
afterAll(() => {
  remove();
  place.close();
  desktop.close();
  server.close();
  rmSync(folder, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
});

const portFile = (): string => at("config/Talvero/engine/DevToolsActivePort");
const pageOf = (entry: string): Promise<Page> => drivenPage(portFile(), entry);

/**
 * A port file left by an earlier run would lead pageOf to a browser that is gone, so it is deleted
 * before the program starts.
 */
function start(program: string): ChildProcess {
  rmSync(portFile(), { force: true });
  return spawn(program, [], { env: place.environment, stdio: "ignore" });
}

/**
 * The exit is told only once, so call this before the kill or in the same turn right after it; a
 * later listener would wait for ever.
 */
const ended = (app: ChildProcess): Promise<unknown> => new Promise((resolve) => app.on("exit", resolve));

it("installs from one file, and is in the next version with the reader's session, also after a power cut", {
  timeout: 400_000,
}, async () => {
  expect(statSync(installer).size).toBeLessThan(LARGEST_PACKAGE);
  expect(statSync(at("feed/talvero-2.0.0-linux-x64-from-1.0.0.tar.xz")).size).toBeLessThan(LARGEST_CHANGE);
  copyFileSync(at("first-feed"), at("feed/linux-x64-stable.json"));
  const first = start(installer);
  const page = await pageOf("renderer");
  await signIn(page, await newAccount(inject("homeserver"), "nora"));
  await page.getByRole("region", { name: "User panel" }).waitFor();
  const display = await X11Display.open();
  const window = Number(await desktop.run("xdotool", "search", "--onlyvisible", "--class", "Talvero"));
  // The property holds width, height and then the pixels of each icon, so its first two numbers
  // are the first icon's size.
  const icon = async () => (await display.numbers(window, "_NET_WM_ICON")).slice(0, 2);
  await expect.poll(icon).toEqual([256, 256]);
  display.close();
  const entry = readFileSync(at("data/applications/Talvero.desktop"), "utf8");
  expect(entry).toContain(`Exec="${place.launcher}"`);
  const firstEnded = ended(first);
  first.kill();
  await firstEnded;

  // The whole package takes its time to be laid down, and the power goes meanwhile.
  copyFileSync(at("second-feed"), at("feed/linux-x64-stable.json"));
  const cut = start(place.launcher);
  await until("the new version's files", () => existsSync(at("data/talvero/versions/2.0.0.part/node")));
  // SIGKILL leaves the app no chance to tidy up. The half-laid files stay in the ".part" folder,
  // and the link must still name 1.0.0.
  cut.kill("SIGKILL");
  await ended(cut);
  expect(versionInForce()).toBe("versions/1.0.0");

  changes = "Slow";
  // Holds the feed back while the test finds the start-up page, so that its words can be read
  // before the start moves on. If finding it takes over 3000 ms, the server goes ahead by itself,
  // which is why the first pattern accepts the download line as well.
  const { promise, resolve: letFeedGo } = Promise.withResolvers<void>();
  feedMayGo = promise;
  start(place.launcher);
  const words = (await pageOf("startup")).getByRole("status");
  await words.getByText(/^(Checking for updates…|Downloading update… \d+ %)$/).waitFor();
  letFeedGo();
  await words.getByText(/^Downloading update… \d+ %$/).waitFor();
  // The file still names the browser that showed the start-up page. With it gone, pageOf has to
  // wait for the file of the browser that opens the main window.
  rmSync(portFile());
  const after = await pageOf("renderer");
  await after.getByRole("region", { name: "User panel" }).waitFor();
  expect(versionInForce()).toBe("versions/2.0.0");
  await expect.poll(() => after.evaluate(() => [outerWidth, outerHeight])).toEqual([1280, 800]);
  expect((await after.evaluate(() => talvero.versionLines())).app).toBe("Talvero 2.0.0");

  // The 1.0.0 installer also removes the updated install, and the reader's account stays behind.
  expect(remove()).toBe(0);
  expect([existsSync(at("data/talvero")), existsSync(at("config/Talvero/account"))]).toEqual([false, true]);
});

it("sends each message once that is entered until a restart into the next version closes the window", async () => {
  copyFileSync(at("first-feed"), at("feed/linux-x64-stable.json"));
  start(installer);
  const page = await pageOf("renderer");
  const nora = await newAccount(inject("homeserver"), "nora");
  const room = await nora.createRoom({ name: "greenhouse" });
  await signIn(page, nora);
  const button = (name: string) => page.getByRole("button", { name, exact: true });
  await button("Rooms").click();
  await button("greenhouse").click();
  copyFileSync(at("second-feed"), at("feed/linux-x64-stable.json"));
  await page.keyboard.press("Control+,");
  await page.getByRole("navigation").getByRole("button", { name: "Updates", exact: true }).click();
  await button("Check for updates").click();
  await button("Restart to update").waitFor();
  await page.keyboard.press("Escape");

  const entered: string[] = [];
  // Enter in an empty box logs an empty text, which counts as no message.
  page.on("console", (message) => message.text() && entered.push(message.text()));
  const box = page.getByRole("textbox", { name: "Message" });
  // Listening on the window in the capture phase reads the box before a handler further in can
  // send the text and empty it.
  await box.evaluate((element) =>
    addEventListener("keydown", ({ key }) => key === "Enter" && console.log(element.textContent), { capture: true }),
  );
  rmSync(portFile());
  // The second is counted from here, not from the moment the feed is asked for.
  feedMayGo = sleep(1000);
  await button("Update Ready!").click();
  await box.click();
  // The page takes nothing more once the app begins to close.
  for (let word = 1; !page.isClosed(); word += 1) await desktop.run("xdotool", "type", "--delay", "1", `${word}\n`);

  const next = (await pageOf("renderer")).getByRole("textbox", { name: "Message" });
  // A word whose Enter was logged but that wasn't sent may come back as a draft in the new window.
  const left = (await next.innerText()).trim();
  expect(versionInForce()).toBe("versions/2.0.0");
  const said = async () => {
    // The server gives the newest first, hence the reversal; events without a body drop out.
    const path = `/rooms/${encodeURIComponent(room)}/messages?dir=b&limit=1000`;
    const { chunk } = await nora.call<{ chunk: { content: { body?: string } }[] }>("GET", path);
    return chunk.flatMap(({ content }) => content.body ?? []).reverse();
  };
  expect(entered.length).toBeGreaterThan(1);
  // Sent messages and the draft together must equal what was entered, in order. With 1, 2 and 3
  // entered and 3 left in the box, the room must hold 1 and 2; a lost or doubled message breaks
  // the match.
  await expect.poll(async () => [...(await said()), ...(left ? [left] : [])]).toEqual(entered);
});

it("opens also where the browser takes eight seconds to come up, with one icon in the tray", async () => {
  const bus = dbus.sessionBus({ busAddress: desktop.environment.DBUS_SESSION_BUS_ADDRESS, plainValues: true });
  onTestFinished(() => bus.close());
  const trayItems: string[] = [];
  // Stands in for the desktop's tray and notes each icon that registers.
  const add = { in: { service: "s" }, handler: ({ service }: { service: string }) => void trayItems.push(service) };
  const watcher = dbus.defineInterface({
    name: "org.kde.StatusNotifierWatcher",
    methods: { RegisterStatusNotifierItem: add },
    properties: { IsStatusNotifierHostRegistered: { type: "b", access: "read", value: true } },
  });
  // The object is exported before the name is taken, so whoever sees the name finds it ready.
  await bus.export("/StatusNotifierWatcher", watcher);
  await bus.ownName("org.kde.StatusNotifierWatcher");
  writeFileSync(at("slow-engine"), "");
  copyFileSync(at("first-feed"), at("feed/linux-x64-stable.json"));
  start(installer);
  const page = await pageOf("renderer");
  await page.getByRole("heading", { name: "Welcome to Talvero" }).waitFor();
  expect(await desktop.run("xdotool", "search", "--onlyvisible", "--class", "Talvero")).not.toBe("");
  // The icons are counted only after this wait, so one that registers late in the start is counted
  // too.
  await expect.poll(() => existsSync(at("data/talvero/trial"))).toBe(false);
  // The browser has none of its own beside it.
  expect(trayItems).toHaveLength(1);
});
