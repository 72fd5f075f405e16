import { setImmediate } from "node:timers/promises";
import { beforeEach, expect, test, vi } from "vitest";
import { CoreError } from "../../../shared/core-error.ts";
import type { LookSettings } from "../../../shared/core-port/settings.ts";
import { defaultLookSettings } from "../../../shared/look/look-settings.ts";
import type { ReadableStore } from "../readable-store.ts";
import { openReaderSettings, type ReaderSettingsStores, type SettingsKeeper } from "./reader-settings-stores.ts";

const look = defaultLookSettings();

/** A core that holds settings. `refusals` tells how the next writes of a request fail, one after another. */
class Core {
  readonly held: Record<string, unknown> = { Theme: "Light", DeviceDarkTheme: "Dark", LookSettings: look };
  readonly refusals: Record<string, (string | undefined)[]> = {};
  readonly requests: string[] = [];

  readonly keeper = new Proxy({} as SettingsKeeper, {
    get: (_, method: string) => async (value: unknown) => {
      this.requests.push(value === undefined ? method : `${method} ${JSON.stringify(value)}`);
      await setImmediate();
      if (!method.startsWith("set") || method === "settingFlag")
        return this.held[method[0]?.toUpperCase() + method.slice(1)];
      const kind = this.refusals[method]?.shift();
      if (kind === undefined || kind === "Store") this.held[method.slice(3)] = value;
      if (kind !== undefined) throw new CoreError({ kind, message: "refused" });
    },
  });
}

let core: Core;
let settings: ReaderSettingsStores;
beforeEach(() => {
  core = new Core();
  settings = openReaderSettings(core.keeper);
});

/** Reads the store as a view does, until its value is there. */
async function read<Value>(store: ReadableStore<Value>): Promise<void> {
  store.subscribe(() => {});
  await vi.waitFor(() => expect(store.snapshot()).toBeDefined());
}

test("a setting is read once for all its readers, and again after a failure", async () => {
  core.held.Theme = undefined;
  const store = settings.theme;
  store.subscribe(() => {});
  store.subscribe(() => {});
  await setImmediate();
  expect(core.requests).toEqual(["theme"]);
  expect(settings.settingFlag("Embeds")).toBe(settings.settingFlag("Embeds"));
});

test("a choice shows at once; a refused one goes back to what the core holds, read if need be", async () => {
  const { theme } = settings;
  theme.subscribe(() => {});
  core.refusals.setTheme = ["InvalidSetting"];
  const chosen = settings.setTheme("Light");
  expect(theme.snapshot()).toBe("Light");
  core.held.Theme = "Onyx";
  await expect(chosen).rejects.toMatchObject({ kind: "InvalidSetting" });
  await vi.waitFor(() => expect(theme.snapshot()).toBe("Onyx"));
});

test("a refused choice leaves a newer equal one, and two refused in a row leave neither", async () => {
  await read(settings.deviceDarkTheme);
  core.refusals.setDeviceDarkTheme = ["InvalidSetting"];
  const first = settings.setDeviceDarkTheme("Onyx");
  const second = settings.setDeviceDarkTheme("Onyx");
  await expect(first).rejects.toThrow();
  expect(settings.deviceDarkTheme.snapshot()).toBe("Onyx");
  await second;
  expect([settings.deviceDarkTheme.snapshot(), core.held.DeviceDarkTheme]).toEqual(["Onyx", "Onyx"]);

  core.refusals.setDeviceDarkTheme = ["InvalidSetting", "InvalidSetting"];
  await Promise.allSettled([settings.setDeviceDarkTheme("Ash"), settings.setDeviceDarkTheme("Dark")]);
  expect(settings.deviceDarkTheme.snapshot()).toBe("Onyx");
});

test("a later look is written without what an earlier one was refused for", async () => {
  await read(settings.look);
  core.refusals.setLookSettings = ["InvalidSetting"];
  const zoomed: LookSettings = { ...look, zoom: 999 };
  const seen: unknown[] = [];
  settings.look.subscribe(() => seen.push(settings.look.snapshot()));
  const outcomes = await Promise.allSettled([settings.setLook(zoomed), settings.setLook({ ...zoomed, roundness: 2 })]);
  expect(outcomes.map(({ status }) => status)).toEqual(["rejected", "fulfilled"]);
  expect(core.held.LookSettings).toEqual({ ...look, roundness: 2 });
  expect(settings.look.snapshot()).toEqual(core.held.LookSettings);
  expect(seen).toEqual([zoomed, { ...zoomed, roundness: 2 }, { ...look, roundness: 2 }]);
});

test("a theme is one choice of up to three settings, in order", async () => {
  await settings.setTheme("Onyx");
  await settings.setColourTheme({ id: "ROSE_QUARTZ", baseTheme: "Light" });
  await settings.setTheme("System");
  expect(core.requests).toEqual([
    "setColourTheme",
    'setTheme "Onyx"',
    'setDeviceDarkTheme "Onyx"',
    'setColourTheme "ROSE_QUARTZ"',
    'setTheme "Light"',
    "setColourTheme",
    'setTheme "System"',
  ]);
});

test("a theme choice that fails in the middle leaves the page and the core agreeing", async () => {
  core.held.ColourTheme = "ROSE_QUARTZ";
  await Promise.all(
    [settings.colourTheme, settings.theme, settings.deviceDarkTheme].map((store) => read<unknown>(store)),
  );
  core.refusals.setTheme = ["InvalidSetting"];
  await expect(settings.setTheme("Ash")).rejects.toThrow();
  expect(core.held).toMatchObject({ ColourTheme: "ROSE_QUARTZ", Theme: "Light", DeviceDarkTheme: "Dark" });
  expect(settings.colourTheme.snapshot()).toEqual({ kind: "Chosen", id: "ROSE_QUARTZ" });
  expect([settings.theme.snapshot(), settings.deviceDarkTheme.snapshot()]).toEqual(["Light", "Dark"]);

  // When the core won't go back either, the page shows what it holds.
  core.refusals.setTheme = ["InvalidSetting"];
  core.refusals.setColourTheme = [undefined, "Failed"];
  await expect(settings.setTheme("Ash")).rejects.toThrow();
  expect([core.held.ColourTheme, settings.colourTheme.snapshot()]).toEqual([undefined, { kind: "None" }]);
});

test("a value that can't be kept for the next start stands for the run, and the rest of its choice is written", async () => {
  core.refusals.setColourTheme = ["Store"];
  await expect(settings.setTheme("Onyx")).rejects.toMatchObject({ kind: "Store" });
  expect(settings.theme.snapshot()).toBe("Onyx");
  expect(core.held).toMatchObject({ Theme: "Onyx", DeviceDarkTheme: "Onyx" });
});

test("what other processes act on is shown only once the core has taken it", async () => {
  core.held.DesktopNotifications = true;
  await read(settings.desktopNotifications);
  const off = settings.setDesktopNotifications(false);
  expect(settings.desktopNotifications.snapshot()).toBe(true);
  await off;
  expect(settings.desktopNotifications.snapshot()).toBe(false);
  core.refusals.setDesktopNotifications = ["Store"];
  await expect(settings.setDesktopNotifications(true)).rejects.toThrow();
  expect(settings.desktopNotifications.snapshot()).toBe(false);
});

test("the writes settle once the last is through, also one chosen meanwhile", async () => {
  void settings.setSearchScope("Place");
  void settings.setAppIcon("Dark").then(() => settings.setAppIcon("Flat"));
  await settings.writesSettled();
  expect(core.held).toMatchObject({ SearchScope: "Place", AppIcon: "Flat" });
});
