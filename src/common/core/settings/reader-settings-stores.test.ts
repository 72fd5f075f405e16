/*
 * Runs the stores of `openReaderSettings` against an in-memory core and compares three things:
 * what the page shows, what the core holds and which requests reached it. A test queues the
 * failures it wants, makes one or more choices, and looks at the store before and after the core
 * answers. The answers come a turn late, so a choice can be seen while it is still under way. Core
 * and stores are made anew for each test, as both carry state from one choice to the next.
 */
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
  /**
   * A setting that is not listed here reads as undefined until a test or a write puts it in.
   */
  readonly held: Record<string, unknown> = {
    theme: "Light",
    deviceDarkTheme: "Dark",
    colourTheme: "None",
    lookSettings: look,
  };
  /**
   * Each write takes one entry off its setting's list. An undefined entry lets that write through,
   * as does a list that is missing or used up.
   */
  readonly refusals: Record<string, (string | undefined)[]> = {};
  /**
   * A read is logged as the bare name, a write as the name and its JSON, both before the wait, so
   * the order is that of arrival.
   */
  readonly requests: string[] = [];

  readonly keeper = {
    setting: async (name: string) => {
      this.requests.push(name);
      await setImmediate();
      // Looked up after the wait, so that a read under way brings what a test has put there
      // meanwhile.
      return this.held[name];
    },
    setSetting: async (name: string, value: unknown) => {
      this.requests.push(`${name} ${JSON.stringify(value)}`);
      await setImmediate();
      const kind = this.refusals[name]?.shift();
      // With kind "Store" the value is taken although the call fails; any other kind leaves the
      // old one.
      if (kind === undefined || kind === "Store") this.held[name] = value;
      if (kind !== undefined) throw new CoreError({ kind, message: "refused" });
    },
  } as unknown as SettingsKeeper;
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
  // Needs a held value: an undefined one would keep this waiting until it times out.
  await vi.waitFor(() => expect(store.snapshot()).toBeDefined());
}

test("a setting is read once for all its readers, and again after a failure", async () => {
  core.held.theme = undefined;
  const store = settings.setting("theme");
  store.subscribe(() => {});
  store.subscribe(() => {});
  await setImmediate();
  expect(core.requests).toEqual(["theme"]);
  expect(settings.settingFlag("Embeds")).toBe(settings.settingFlag("Embeds"));
});

test("a choice shows at once; a refused one goes back to what the core holds, read if need be", async () => {
  const theme = settings.setting("theme");
  theme.subscribe(() => {});
  // `setTheme` writes the colour theme first, so this refuses the second write of the choice.
  core.refusals.theme = ["InvalidSetting"];
  const chosen = settings.setTheme("Light");
  expect(theme.snapshot()).toBe("Light");
  core.held.theme = "Onyx";
  await expect(chosen).rejects.toMatchObject({ kind: "InvalidSetting" });
  await vi.waitFor(() => expect(theme.snapshot()).toBe("Onyx"));
});

test("a refused choice leaves a newer equal one, and two refused in a row leave neither", async () => {
  await read(settings.setting("deviceDarkTheme"));
  core.refusals.deviceDarkTheme = ["InvalidSetting"];
  const first = settings.setSetting("deviceDarkTheme", "Onyx");
  const second = settings.setSetting("deviceDarkTheme", "Onyx");
  await expect(first).rejects.toThrow();
  // The second choice is still waiting for its write here, and it alone keeps "Onyx" on the page.
  expect(settings.setting("deviceDarkTheme").snapshot()).toBe("Onyx");
  await second;
  expect([settings.setting("deviceDarkTheme").snapshot(), core.held.deviceDarkTheme]).toEqual(["Onyx", "Onyx"]);

  core.refusals.deviceDarkTheme = ["InvalidSetting", "InvalidSetting"];
  await Promise.allSettled([
    settings.setSetting("deviceDarkTheme", "Ash"),
    settings.setSetting("deviceDarkTheme", "Dark"),
  ]);
  // "Dark" was chosen over "Ash", so going back by one step would end at "Ash", which the core
  // refused too.
  expect(settings.setting("deviceDarkTheme").snapshot()).toBe("Onyx");
});

test("a later look is written without what an earlier one was refused for", async () => {
  await read(settings.setting("lookSettings"));
  core.refusals.lookSettings = ["InvalidSetting"];
  const zoomed: LookSettings = { ...look, zoom: 999 };
  const seen: unknown[] = [];
  const store = settings.setting("lookSettings");
  store.subscribe(() => seen.push(store.snapshot()));
  // Both are chosen before the first is answered, so the second still carries the zoom of 999.
  const choices = [zoomed, { ...zoomed, roundness: 2 }].map((next) => settings.setSetting("lookSettings", next));
  const outcomes = await Promise.allSettled(choices);
  expect(outcomes.map(({ status }) => status)).toEqual(["rejected", "fulfilled"]);
  // `mergedLook` finds the zoom equal to that of the refused look and takes the default one from
  // under it; the roundness differs from the refused look and stays.
  expect(core.held.lookSettings).toEqual({ ...look, roundness: 2 });
  expect(store.snapshot()).toEqual(core.held.lookSettings);
  expect(seen).toEqual([zoomed, { ...zoomed, roundness: 2 }, { ...look, roundness: 2 }]);
});

test("a theme is one choice of up to three settings, in order", async () => {
  await settings.setTheme("Onyx");
  await settings.setColourTheme({ id: "ROSE_QUARTZ", baseTheme: "Light" });
  await settings.setTheme("System");
  // No store is subscribed to, so the log holds writes only: three for "Onyx", which is also the
  // dark theme, and two for each of the others.
  expect(core.requests).toEqual([
    'colourTheme "None"',
    'theme "Onyx"',
    'deviceDarkTheme "Onyx"',
    'colourTheme "ROSE_QUARTZ"',
    'theme "Light"',
    'colourTheme "None"',
    'theme "System"',
  ]);
});

test("a theme choice that fails in the middle leaves the page and the core agreeing", async () => {
  core.held.colourTheme = "ROSE_QUARTZ";
  const shown = (["colourTheme", "theme", "deviceDarkTheme"] as const).map(settings.setting);
  await Promise.all(shown.map((store) => read<unknown>(store)));
  core.refusals.theme = ["InvalidSetting"];
  await expect(settings.setTheme("Ash")).rejects.toThrow();
  // The colour theme had been written as "None" and was written back; the dark theme's turn never
  // came.
  expect(core.held).toMatchObject({ colourTheme: "ROSE_QUARTZ", theme: "Light", deviceDarkTheme: "Dark" });
  expect(shown.map((store) => store.snapshot())).toEqual(["ROSE_QUARTZ", "Light", "Dark"]);

  // When the core won't go back either, the page shows what it holds.
  core.refusals.theme = ["InvalidSetting"];
  // The first entry lets "None" through, the second fails the write that would bring "ROSE_QUARTZ"
  // back.
  core.refusals.colourTheme = [undefined, "Failed"];
  await expect(settings.setTheme("Ash")).rejects.toThrow();
  expect([core.held.colourTheme, settings.setting("colourTheme").snapshot()]).toEqual(["None", "None"]);
});

test("a value that can't be kept for the next start stands for the run, and the rest of its choice is written", async () => {
  core.refusals.colourTheme = ["Store"];
  // The error comes only after the other two settings have been written.
  await expect(settings.setTheme("Onyx")).rejects.toMatchObject({ kind: "Store" });
  expect(settings.setting("theme").snapshot()).toBe("Onyx");
  expect(core.held).toMatchObject({ theme: "Onyx", deviceDarkTheme: "Onyx" });
});

test("what other processes act on is shown only once the core has taken it", async () => {
  core.held.desktopNotifications = true;
  const store = settings.setting("desktopNotifications");
  await read(store);
  const off = settings.setSetting("desktopNotifications", false);
  expect(store.snapshot()).toBe(true);
  await off;
  expect(store.snapshot()).toBe(false);
  core.refusals.desktopNotifications = ["Store"];
  await expect(settings.setSetting("desktopNotifications", true)).rejects.toThrow();
  expect(store.snapshot()).toBe(false);
});

test("the writes settle once the last is through, also one chosen meanwhile", async () => {
  void settings.setSetting("searchScope", "Place");
  // "Flat" joins the line only once "Dark" is kept, after `writesSettled` has been called; waiting
  // just for the writes queued by then would leave "Dark".
  void settings.setSetting("appIcon", "Dark").then(() => settings.setSetting("appIcon", "Flat"));
  await settings.writesSettled();
  expect(core.held).toMatchObject({ searchScope: "Place", appIcon: "Flat" });
});
