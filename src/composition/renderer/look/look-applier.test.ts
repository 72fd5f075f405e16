/*
 * Tests the look applier against a paired core whose host answers are scripted, with plain objects
 * in place of the page around it. `apply` builds the applier and wires it to shared arrays and a
 * record of marks, which the tests read afterwards. Answers are mostly set up before `apply`,
 * because the constructor already reads the settings. Held answers let a test decide the order in
 * which settings and sheets arrive.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { SettingFlag } from "../../../shared/core-port/settings.ts";
import { defaultLookSettings } from "../../../shared/look/look-settings.ts";
import { pairedCore } from "../../../testing/paired-core.ts";
import type { KeptLook } from "./kept-look.ts";
import { LookApplier, type LookMedia } from "./look-applier.ts";

/**
 * Has the two things the applier uses of a media query list: `matches` and the change event.
 */
class Query extends EventTarget {
  matches = false;
  turn(matches: boolean): void {
    this.matches = matches;
    this.dispatchEvent(new Event("change"));
  }
}

const pair = pairedCore();
const look = defaultLookSettings();
let media: Record<keyof LookMedia, Query>;
let marks: DOMStringMap;
let installed: string[];
let told: unknown[][];
let flags: Partial<Record<SettingFlag, boolean>>;

let kept: KeptLook[];

function apply(last?: KeptLook): LookApplier {
  const { core, host } = pair;
  // The flags are looked up when the core asks, so a test can change them up to then.
  host.answers("settingFlag", (flag) => flags[flag] ?? false).answers("setSettingFlag", undefined);
  // Records the name with the value, so that one list shows what was told and in which order.
  const tell = (name: string) => (value: unknown) => void told.push([name, value]);
  const bridge = { setThemeSource: tell("theme"), setZoom: tell("zoom"), setAppIcon: tell("icon") };
  const slot = { install: (css: string) => void installed.push(css) };
  return new LookApplier(core, { dataset: marks } as HTMLElement, media as unknown as LookMedia, bridge, slot, {
    last,
    keep: (look) => void kept.push(look),
  });
}

beforeEach(() => {
  media = { colourScheme: new Query(), forcedColours: new Query(), reducedMotion: new Query() };
  marks = {};
  installed = [];
  told = [];
  kept = [];
  flags = { SyncContrast: true, SyncMotion: true, SaturateCustomColours: true };
});

test("before any answer the page goes by the system and the defaults", () => {
  media.colourScheme.matches = true;
  apply();
  // With no answer for the settings there is nothing to tell and no look settings to request a
  // sheet for. Only the dark system scheme shows.
  expect([marks, told, pair.host.sent("lookSheet")]).toEqual([{ theme: "dark" }, [], []]);
});

test("the page stays in the look of the last run until the core has told another, which it keeps", async () => {
  const last = { choices: { theme: "Onyx", colourThemeId: "ROSE_QUARTZ" }, sheet: "last" } as const;
  // Holds the theme's answer back, so that the look of the last run can be checked first.
  const theme = pair.host.holds("setting", "theme");
  pair.host.keeps("lookSettings", look).keeps("colourTheme", "None").answers("lookSheet", "new");
  apply(last);
  expect(marks).toEqual({ theme: "onyx", colourTheme: "ROSE_QUARTZ" });
  (await theme).answer("Light");
  // `toEqual` passes over keys that are undefined, so the dropped colour theme needn't be named
  // here.
  await vi.waitFor(() => expect(kept.at(-1)).toEqual({ choices: { theme: "Light" }, sheet: "new" }));
  expect(marks).toMatchObject({ theme: "light" });
  expect(marks.colourTheme).toBeUndefined();
});

test("a sheet is asked only when what it depends on changed, and only the newest answer is installed", async () => {
  const { core, host } = pair;
  const [first, second] = [host.holds("lookSheet"), host.holds("lookSheet")];
  host.keeps("lookSettings", look).answers("setSetting", undefined);
  const applier = apply();
  const older = await first;
  const done = core.setSetting("lookSettings", { ...look, roundness: 2 });
  const newer = await second;
  newer.answer("newer");
  // The older answer comes after the newer one and must be dropped, since its request is no longer
  // the newest.
  older.answer("older");
  await done;
  await vi.waitFor(() => expect(installed).toEqual(["newer"]));

  await core.setSettingFlag("UnderlineLinks", true);
  media.reducedMotion.turn(true);
  expect([marks.underlineLinks, marks.motion]).toEqual(["on", "reduced"]);
  // Neither underlined links nor reduced motion is part of a sheet request, so the count stays at
  // the two from above.
  expect(host.sent("lookSheet")).toHaveLength(2);
  // The settings were replaced once with the same zoom of 100, which is told a single time.
  expect(told.filter(([name]) => name === "zoom")).toEqual([["zoom", 100]]);

  const late = host.holds("lookSheet");
  void core.setSetting("lookSettings", { ...look, roundness: 0.5, zoom: 110 });
  (await late).answer("late");
  applier.close();
  await core.lookMarks().catch(() => {}); // The late sheet has arrived by then.
  // Zoom is told before the sheet is asked for, so 110 went out although the late sheet was
  // dropped after `close`.
  expect([installed, told.at(-1)]).toEqual([["newer"], ["zoom", 110]]);
});

test("the system's contrast theme takes the colours over only while the reader follows it", async () => {
  const { core, host } = pair;
  // Answers with the requested colour mode itself, so that `installed` shows which mode each sheet
  // was made for.
  host.keeps("lookSettings", look).answers("lookSheet", ({ colours }) => colours);
  host.keeps("colourTheme", "ROSE_QUARTZ");
  media.forcedColours.matches = true;
  apply();
  await vi.waitFor(() => expect(installed).toEqual(["LeftOut"]));
  // The request names the theme even while the system's colours rule. It is the mark on the root
  // that is held back.
  expect(host.sent("lookSheet")[0]?.[0].colourTheme?.id).toBe("ROSE_QUARTZ");
  expect(marks.colourTheme).toBeUndefined();
  await core.setSettingFlag("SyncContrast", false);
  await vi.waitFor(() => expect(installed.at(-1)).toBe("Written"));
  expect(marks).toMatchObject({ ownColours: "on", colourTheme: "ROSE_QUARTZ" });
});

test("a colour theme whose sheet can't be had leaves the surfaces their own colours", async () => {
  pair.host.keeps("lookSettings", look).keeps("colourTheme", "ROSE_QUARTZ").refuses("lookSheet", "Failed");
  apply();
  await vi.waitFor(() =>
    expect(pair.logged.at(-1)).toMatchObject({ level: "error", message: "the look's sheet could not be asked for" }),
  );
  // No sheet was installed and no last look was given, so nothing on the page draws the theme.
  expect(marks.colourTheme).toBeUndefined();
});
