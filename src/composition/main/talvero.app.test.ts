/*
 * Runs the whole app on a desktop of its own and judges it from outside: by its windows, tray
 * entry, files, log and exit code. Each test gets a fresh run and a session bus connection on
 * which the test itself plays the tray's watcher, so the app's registration lands in trayItems.
 * That name is then used to reach the app's menu over the bus.
 */
import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import dbus, { type MessageBus } from "dbus-native";
import { afterEach, beforeEach, expect, it } from "vitest";
import { busInterface } from "../../desktop-shell/linux/session-bus.ts";
import { X11Display } from "../../desktop-shell/linux/x11-display.ts";
import type { PageBridge } from "../../shared/bridge/page-bridge.ts";
import { type AppProcess, type AppRun, openAppRun } from "../../testing/app-run.ts";
import { until } from "../../testing/shell-run.ts";

/**
 * Exists only inside the page. This declaration gives it a type for the callbacks of
 * page.evaluate, which run there and not in the test's process.
 */
declare const talvero: PageBridge;

let run: AppRun;
let bus: MessageBus;
/**
 * Filled by the watcher's handler and emptied in place before each test, so an entry here belongs
 * to the current run.
 */
const trayItems: string[] = [];

/** Whether a window of the app is on the screen, as the desktop sees it. */
const isOnScreen = async (): Promise<boolean> =>
  (await run.desktop.run("xdotool", "search", "--onlyvisible", "--class", "Talvero")) !== "";

const menuOf = (item: string) => busInterface(bus, item, "/MenuBar", "com.canonical.dbusmenu");
const choose = async (entry: number): Promise<void> => {
  // Needs a registered tray item, so a test has to wait for trayItems to fill before it calls
  // choose.
  const menu = await menuOf(trayItems[0] ?? "");
  await menu.$callMethod("Event", [entry, "clicked", new dbus.Variant("s", ""), 0]);
};

beforeEach(async () => {
  run = await openAppRun();
  trayItems.length = 0;
  bus = dbus.sessionBus({ busAddress: run.desktop.environment.DBUS_SESSION_BUS_ADDRESS, plainValues: true });
  const watcher = dbus.defineInterface({
    name: "org.kde.StatusNotifierWatcher",
    methods: {
      RegisterStatusNotifierItem: { in: { service: "s" }, handler: ({ service }) => void trayItems.push(service) },
    },
  });
  // The object is exported before the name is claimed, so whoever sees the name appear can already
  // register with it.
  await bus.export("/StatusNotifierWatcher", watcher);
  await bus.ownName("org.kde.StatusNotifierWatcher");
});

afterEach(async () => {
  await bus.close();
  run.close();
});

/**
 * Looks among the app's direct children for the one whose command line names core-host.js. The app
 * must still be running, and the result is a usable number only if a single process matches.
 */
const coreHostOf = async ({ processId }: AppProcess): Promise<number> =>
  Number(await run.desktop.run("pgrep", "-P", `${processId}`, "-f", "core-host.js"));

const signInShows = async (app: AppProcess): Promise<void> => {
  await (await app.page()).getByRole("heading", { name: "Welcome to Talvero" }).waitFor();
};

it("runs once a data folder, hides to the tray, comes back and stops in order", async () => {
  const app = run.start();
  await signInShows(app);
  await until("the tray icon", () => trayItems.length === 1);
  const page = await app.page();

  await page.getByRole("button", { name: "Close" }).click();
  await until("a hidden window", async () => !(await isOnScreen()));
  // The first process still holds the data folder, so the second start ends with 0 and opens
  // nothing of its own; the window that comes back is the first one's.
  expect(await run.start().exitCode).toBe(0);
  await until("the window that a second start brings back", isOnScreen);

  expect(await page.evaluate(() => talvero.changeLoginItem(true))).toEqual({ outcome: "Changed", loginItem: "On" });
  const entry = readFileSync(join(run.configFolder, "autostart/Talvero.desktop"), "utf8");
  // In the entry a dollar sign in the path is expected behind two backslashes, so /a$b has to
  // appear as /a\\$b. Only the first dollar sign is replaced.
  expect(entry).toContain(`Exec="${run.appImage.replace("$", "\\\\$")}" --autostart`);
  expect(await page.evaluate(() => talvero.versionLines())).toMatchObject({
    app: "Talvero 1.2.3",
    core: expect.stringContaining("matrix-js-sdk"),
  });
  expect(await page.evaluate(() => talvero.copyDebugInformation())).toBe(true);

  // A reload gives the page a new document and with it a new core port. The heading coming back
  // shows that the page works after the change of port.
  await page.reload();
  await page.getByRole("heading", { name: "Welcome to Talvero" }).waitFor();
  await choose(2);
  expect(await app.exitCode).toBe(0);
  // The next start's window has this colour until its page has painted.
  expect(readFileSync(join(run.dataFolder, "engine/window-colour"), "utf8")).toBe("#f3f3f4");
  for (const line of ["a second start on this data folder hands over", "the core is closed", "the app quits"])
    expect(app.log()).toContain(line);
});

it("starts hidden at login until the page needs the reader, and quits on close when the reader wants it so", async () => {
  const settings = { startMinimised: true, minimiseToTray: false };
  writeFileSync(join(run.dataFolder, "start-settings.json"), JSON.stringify(settings));
  // X11Display.open gets no argument, so the desktop's variables have to be in this process's
  // environment before it is called.
  Object.assign(process.env, run.desktop.environment);
  const display = await X11Display.open();
  const manager = async () => (await display.numbers(display.root, "_NET_SUPPORTING_WM_CHECK")).length > 0;
  await until("the window manager", manager);
  // Counts every window mapped from before the app starts. Polling the screen could miss a window
  // that flashes up and vanishes; the count of exactly 1 below rules that out.
  let shown = 0;
  display.onEvent(({ name }) => {
    if (name === "MapNotify") shown += 1;
  });
  display.watchRoot();
  const app = run.start("--autostart");
  await until("the window that signing in needs", isOnScreen);
  expect(shown).toBe(1);
  display.close();
  const reason = "the page needs the window a start minimised held back need=SignIn";
  await until("its reason in the log", () => app.log().includes(reason));
  // With minimiseToTray off, the same button that hides the window in the first test ends the app
  // here.
  await (await app.page()).getByRole("button", { name: "Close" }).click();
  expect(await app.exitCode).toBe(0);
});

it("closes the account in order when the desktop ends, which tells every process so", async () => {
  const app = run.start();
  await signInShows(app);
  // The list is built in full before the first signal, so the core host is looked up while it is
  // still alive. It gets its signal ahead of the app, which must still close the core in order.
  for (const each of [await coreHostOf(app), app.processId]) process.kill(each, "SIGTERM");
  expect(await app.exitCode).toBe(0);
  expect(app.log()).toContain("the core is closed");
});

it("says in a window that the core host has ended, and ends with code 1", async () => {
  const app = run.start();
  await signInShows(app);
  // SIGKILL can't be caught, so the core host has no chance to end in order or to report anything.
  process.kill(await coreHostOf(app), "SIGKILL");
  await run.closeFailure("Talvero has to end");
  expect(await app.exitCode).toBe(1);
  expect(app.log()).toContain("the core host ended on its own code=1");
});

it("says in a window that its data folder can't be written", async () => {
  // A folder already sits under the lock's name, so the app can't take its lock there and the
  // start has to fail with a window and code 1.
  mkdirSync(join(run.dataFolder, "instance.lock"));
  const app = run.start();
  await run.closeFailure("Talvero can't start");
  expect(await app.exitCode).toBe(1);
});
