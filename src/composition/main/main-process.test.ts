/*
 * Checks the main process's small parts one by one: message guards, window zoom, theme source,
 * idle watch, badge, data folders, failure words and the order of a start. Windows, timers and
 * start steps are replaced by functions that record their calls, so the order and the number of
 * calls can be compared. The zoom test is the one long story: each step builds on the bounds that
 * the step before has left.
 */
import { describe, expect, it, vi } from "vitest";
import type { AppWindow, Bounds } from "../../desktop-shell/interface.ts";
import type { ThemeChoice } from "../../shared/core-port/settings.ts";
import { badgeText } from "./app-badge.ts";
import { failureWords } from "./failure-words.ts";
import { IdleWatch } from "./idle-watch.ts";
import {
  isAppIconChoice,
  isPageState,
  isStartSettingChange,
  isThemeChoice,
  isWindowNeed,
  isZoom,
} from "./page-messages.ts";
import { type RunRecord, runPlaceOf, testModeOf } from "./run-record.ts";
import { startUp } from "./start-up.ts";
import { themeSourceSetter } from "./theme-source.ts";
import { grownBounds, leastSizeAt, windowZoomOf } from "./window-zoom.ts";

const STATE = { desktopNotifications: true, autoUpdates: true, unreadTotal: 1 };

// Fields that a guard doesn't know are let through in a page's state, but a known field of the
// wrong type is refused, an optional one too. The choice of an icon must be one of the known
// names, so a path isn't taken.
it.each<[(value: unknown) => boolean, unknown, boolean]>([
  [isPageState, STATE, true],
  [isPageState, { ...STATE, chosenRoomId: "!a", more: 1 }, true],
  [isPageState, { ...STATE, unreadTotal: "1" }, false],
  [isPageState, { ...STATE, chosenRoomId: 1 }, false],
  [isWindowNeed, { need: "SignIn" }, true],
  [isWindowNeed, { need: "Settings" }, false],
  [isStartSettingChange, { setting: "minimiseToTray", on: false }, true],
  [isStartSettingChange, { setting: "theme", on: true }, false],
  [isStartSettingChange, { setting: "minimiseToTray", on: "yes" }, false],
  [isZoom, { percent: 125 }, true],
  [isZoom, { percent: 0 }, false],
  [isZoom, { percent: Number.POSITIVE_INFINITY }, false],
  [isZoom, { percent: "125" }, false],
  [isThemeChoice, { choice: "Onyx" }, true],
  [isThemeChoice, undefined, false],
  [isAppIconChoice, { choice: "Dark" }, true],
  [isAppIconChoice, { choice: "../../other" }, false],
])("%s takes %j: %s", (check, value, taken) => {
  expect(check(value)).toBe(taken);
});

describe("the zoom", () => {
  const area = { left: 0, top: 30, width: 1280, height: 720 };
  it("raises the least size as far as the display allows", () => {
    // The least size at 100% is 940 by 500, so 125% gives 1175 by 625. At 200% it would be 1880 by
    // 1000, which is cut to the work area.
    expect(leastSizeAt(125, { width: 3000, height: 2000 })).toEqual({ width: 1175, height: 625 });
    expect(leastSizeAt(200, area)).toEqual({ width: 1280, height: 720 });
  });

  // Undefined means that the window is large enough already. In the second case the width grows to
  // 1175 and still fits at left 100, but top 100 plus 700 passes the area's end at 750, so the
  // window moves up to 50. In the third, 1280 less 1175 gives left 105, and top 0 comes down to
  // the area's 30.
  it.each<[Bounds, Bounds | undefined]>([
    [{ left: 100, top: 100, width: 1200, height: 700 }, undefined],
    [
      { left: 100, top: 100, width: 940, height: 700 },
      { left: 100, top: 50, width: 1175, height: 700 },
    ],
    [
      { left: 900, top: 0, width: 940, height: 500 },
      { left: 105, top: 30, width: 1175, height: 625 },
    ],
  ])("grows %o to %o, within the work area", (bounds, grown) => {
    expect(grownBounds(bounds, { width: 1175, height: 625 }, area)).toEqual(grown);
  });

  it("waits for the window, sizes it, and gives it its own size back unless the reader has sized it since", async () => {
    const own = { left: 200, top: 100, width: 1000, height: 560 };
    let bounds: Bounds = own;
    const asked: unknown[] = [];
    // Factor and least size go into one list, so their order shows as well. The bounds are kept
    // apart, as the zoom reads them back.
    const window = {
      destroyed: false,
      setZoomFactor: (factor: number) => asked.push(factor),
      setLeastSize: (size: unknown) => asked.push(size),
      setBounds: (next: Bounds) => {
        bounds = next;
      },
      readBounds: async () => bounds,
      readWorkArea: async () => area,
    } as unknown as AppWindow;
    let running: AppWindow | undefined;
    const zoom = windowZoomOf(() => running);
    await zoom.apply(window);
    // With no running window nothing is asked of the one passed in.
    expect(asked).toEqual([]);
    zoom.choose(125);
    running = window;
    await zoom.apply(window);
    expect(asked).toEqual([1.25, { width: 1175, height: 625 }]);
    const at = async (percent: number): Promise<Bounds> => {
      zoom.choose(percent);
      // A choice takes effect only after the bounds and the work area are read, hence the wait for
      // the least size, which is asked after the factor. Successive steps must use different
      // percentages: a repeated one would match the old entry at once.
      await vi.waitFor(() => expect(asked.at(-1)).toEqual(leastSizeAt(percent, area)));
      return bounds;
    };
    // The own left of 200 plus 1175 would pass the area's right edge at 1280, so the window moves
    // to 105.
    expect(bounds).toEqual({ left: 105, top: 100, width: 1175, height: 625 });
    expect(await at(200)).toEqual(area);
    // Counted from the window's own bounds, not from the full area it had at 200%. The least size
    // is 1034 by 550: the width of 1000 must grow, while the height of 560 is enough, and 200 plus
    // 1034 still fits.
    expect(await at(110)).toEqual({ ...own, width: 1034 });
    expect(await at(100)).toEqual(own);

    await at(125);
    // The reader has moved the window but left its size, so at 100% it gets its own size back and
    // stays at the new place.
    bounds = { left: 0, top: 30, width: 1175, height: 625 };
    expect(await at(100)).toEqual({ left: 0, top: 30, width: 1000, height: 560 });
    await at(125);
    // A changed height counts as the reader's own sizing, so the whole size is kept at 100%, the
    // grown width too.
    bounds = { ...bounds, height: 650 };
    expect(await at(100)).toEqual({ left: 0, top: 30, width: 1175, height: 650 });
  });
});

// The base of a colour theme goes before the choice, so "Dark" with a light one sets "light". The
// second call changes nothing and is left out; "Ash" counts as dark.
it("sets the theme source once for the same choice and colour theme", () => {
  const set: string[] = [];
  const choose = themeSourceSetter((source) => set.push(source), "system");
  const light = { id: "FERN", name: "", baseTheme: "light", angle: 0, stops: [] } as const;
  const choices: [ThemeChoice, typeof light?][] = [["Dark", light], ["Dark", light], ["Dark"], ["System"], ["Ash"]];
  for (const [choice, colourTheme] of choices) choose(choice, colourTheme);
  expect(set).toEqual(["light", "dark", "system", "dark"]);
});

it("tells each change of idleness once, and nothing after its close", async () => {
  const told: boolean[] = [];
  let seconds = 599;
  const watch = new IdleWatch(
    async () => seconds,
    () => () => undefined,
    (idle) => told.push(idle),
  );
  // 599 s is just short of the limit, 600 reaches it and tells true, 700 changes nothing, and 3
  // tells false.
  for (const next of [599, 600, 700, 3]) {
    seconds = next;
    await watch.read();
  }
  watch.close();
  seconds = 900;
  await watch.read();
  expect(told).toEqual([true, false]);
});

it.each([
  [-1, ""],
  [0, ""],
  [9, "9"],
  [10, "9+"],
])("shows a total of %i as %j", (total, text) => {
  expect(badgeText(total)).toBe(text);
});

// The packed state decides the names, and a test's folder replaces the data folder alone, so the
// secret service keeps its name. Test mode needs the exact value "1"; with it, an empty data
// folder is an error, not a fall back to the reader's own.
it("keeps a run's data apart by its kind, and a test's in the test's folder", () => {
  const run = { platform: "Linux", packed: false, environment: { XDG_CONFIG_HOME: "/c" } } as unknown as RunRecord;
  expect(runPlaceOf(run, undefined)).toEqual({ userData: "/c/Talvero-dev", secretService: "Talvero-dev" });
  expect(runPlaceOf({ ...run, packed: true }, { userData: "/t" })).toEqual({
    userData: "/t",
    secretService: "Talvero",
  });
  expect(testModeOf({ TALVERO_E2E: "true" })).toBeUndefined();
  expect(() => testModeOf({ TALVERO_E2E: "1", TALVERO_E2E_USER_DATA: "" })).toThrow("needs TALVERO_E2E_USER_DATA");
});

// The first two are known by their code, not by their message. The last has no code, so the disk
// of /tmp is looked at too, and only if it isn't full does the reason appear, with a capital
// letter and a full stop added.
it.each([
  [Object.assign(new Error("mkdir"), { code: "EROFS" }), "Talvero can't write to its folder /tmp."],
  [Object.assign(new Error("write"), { code: "ENOSPC" }), "The disk is full."],
  [new Error("no browser was found"), "No browser was found.\nThe log files in /tmp/logs say more."],
])("tells the reader of %s what they can do", (error, words) => {
  expect(failureWords(error, "/tmp", "/tmp/logs")).toContain(words);
});

describe("a start", () => {
  const run = async (fails: string): Promise<readonly string[]> => {
    const ran: string[] = [];
    // The name is noted before the throw, so a failing step is in the list as well.
    const step = (name: string) => () => {
      ran.push(name);
      if (fails === name) throw new Error(name);
    };
    await startUp({
      // A claim fails by answering false, not by throwing: the data folder belongs to another run,
      // and this one just ends.
      claimDataFolder: async () => fails !== "claim",
      endSecondStart: async () => step("end")(),
      followQuits: step("quits"),
      loadStartSettings: step("settings"),
      applyBeforeReady: step("apply"),
      whenReady: async () => step("ready")(),
      open: async () => step("open")(),
      failStart: async (error) => void ran.push(`failed ${(error as Error).message}`),
    });
    return ran;
  };

  // "nothing" is no step's name, so every step succeeds. After a failed "ready" the windows aren't
  // opened, and failStart gets the error that was thrown.
  it.each([
    ["nothing", ["quits", "settings", "apply", "ready", "open"]],
    ["claim", ["end"]],
    ["ready", ["quits", "settings", "apply", "ready", "failed ready"]],
  ])("runs its steps in order when %s fails", async (fails, ran) => {
    expect(await run(fails)).toEqual(ran);
  });
});
