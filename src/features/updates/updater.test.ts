/*
 * Plays an update feed by hand and checks what `Updater` publishes and hands to the installer,
 * then how often `UpdateSchedule` looks. A look runs from the source's `feed` to its `download`;
 * each step shows up in the published states, and a version handed over lands in `installed`.
 * Tests that need a slow feed hold its promise open, so that a quit or a lost patience can fall in
 * between. The schedule needs no source, just a counter and fake time.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { OfferedUpdate, Release, UpdateManager } from "../../installation/interface.ts";
import type { UpdateState } from "../../shared/bridge/payloads.ts";
import { CoreError } from "../../shared/core-error.ts";
import { CHECK_INTERVAL_MS, UpdateSchedule } from "./update-schedule.ts";
import { Updater, updatePlaceOf } from "./updater.ts";

const offer = (Version: string): OfferedUpdate => ({ TargetFullRelease: { Version }, DeltasToTarget: [] });

/**
 * The kind decides the outcome: this one ends a look as "Outdated", while a plain `Error` from the
 * feed ends it as "Failed".
 */
const OLD_FEED = new CoreError({ kind: "OutdatedFeed", message: "it has ended" });

/** A feed that the test plays, with a version that an earlier run may have left waiting. */
class PlayedSource implements UpdateManager {
  readonly waiting: Release | undefined;
  readonly installed: (readonly [version: string, restart: boolean])[] = [];
  feed: () => Promise<OfferedUpdate | undefined> = async () => undefined;
  download: (tell: (percent: number) => void) => Promise<void> = async () => undefined;
  looks = 0;
  refuses = false;

  constructor(waiting?: string) {
    this.waiting = waiting === undefined ? undefined : { Version: waiting };
  }

  checkForUpdates(): Promise<OfferedUpdate | undefined> {
    // Counted before the feed answers, so a look that hangs or fails counts too.
    this.looks += 1;
    return this.feed();
  }

  downloadUpdate(_: OfferedUpdate, onProgress: (percent: number) => void): Promise<void> {
    return this.download(onProgress);
  }

  async installAfterExit({ Version }: Release, restart: boolean): Promise<void> {
    if (this.refuses) throw new Error("the disk is full");
    this.installed.push([Version, restart]);
  }
}

/** Everything that the updater publishes, without its counts. */
function publishedBy(updater: Updater): string[] {
  const published: string[] = [];
  updater.onChange(({ activity, percent, waitingVersion, lastCheck }: UpdateState) => {
    // Compares with undefined instead of dropping whatever is falsy, so that a percent of 0 stays
    // in the text, as in "Downloading 0 2.0.0".
    published.push([activity, percent, waitingVersion, lastCheck].filter((part) => part !== undefined).join(" "));
  });
  return published;
}

it.each<[string, Partial<PlayedSource>, string | undefined, readonly string[]]>([
  ["nothing newer", {}, undefined, ["Checking", "Idle UpToDate"]],
  ["the version that waits", { feed: async () => offer("2.0.0") }, "2.0.0", ["Checking 2.0.0", "Idle 2.0.0"]],
  ["no feed", { feed: () => Promise.reject(new Error("offline")) }, undefined, ["Checking", "Idle Failed"]],
  ["an old feed", { feed: () => Promise.reject(OLD_FEED) }, undefined, ["Checking", "Idle Outdated"]],
  [
    "a newer version",
    {
      feed: async () => offer("3.0.0"),
      // The updater rounds and clamps: -3 becomes 0, 41.6 becomes 42 and 100.4 becomes 100. The
      // first of the two zeros expected below is its own, told before the download begins.
      download: async (tell) => [-3, 41.6, 100.4].forEach(tell),
    },
    "2.0.0",
    ["Checking 2.0.0", ...[0, 0, 42, 100].map((percent) => `Downloading ${percent} 2.0.0`), "Idle 3.0.0"],
  ],
  [
    "a broken download",
    { feed: async () => offer("3.0.0"), download: () => Promise.reject(new Error("cut")) },
    "2.0.0",
    ["Checking 2.0.0", "Downloading 0 2.0.0", "Idle 2.0.0 Failed"],
  ],
])("a look that finds %s", async (_, plays, waiting, published) => {
  const updater = new Updater(Object.assign(new PlayedSource(waiting), plays), "1.0.0");
  const seen = publishedBy(updater);
  // The second call joins the look that the first began; a look of its own would publish another
  // "Checking".
  await Promise.all([updater.check(), updater.checkForReader()]);
  expect(seen).toEqual(published);
});

it("restarts into the newest version, and then hands nothing else over", async () => {
  const source = new PlayedSource("2.0.0");
  const updater = new Updater(source, "1.0.0");
  // Without the switch on, `installOnClose` would stop before it reaches the guard against a
  // second hand-over.
  updater.setAutomatic(true);
  source.feed = async () => offer("3.0.0");
  // Runs as far as the feed's question before it returns, so the activity is already "Checking"
  // and the `check` below does nothing.
  const restart = updater.restart();
  // Two looks would download the same version twice.
  await updater.check();
  expect(await restart).toBe(true);
  expect([source.installed, source.looks]).toEqual([[["3.0.0", true]], 1]);
  expect(await updater.restart()).toBe(false);
  await updater.check();
  await updater.installOnClose();
  expect([source.installed, source.looks, updater.state().activity]).toEqual([[["3.0.0", true]], 1, "Installing"]);
});

it("hands over what waits once a slow feed is given up", async () => {
  const source = new PlayedSource("2.0.0");
  const updater = new Updater(source, "1.0.0");
  const late = Promise.withResolvers<OfferedUpdate>();
  source.feed = () => late.promise;
  const patience = new AbortController();
  const restart = updater.restart(patience.signal);
  // The feed's promise never settles here; the abort alone ends the wait, and 2.0.0 is taken.
  patience.abort();
  expect(await restart).toBe(true);
  expect(source.installed).toEqual([["2.0.0", true]]);
});

it("starts nothing again when the reader quits while a restart still looks for a newer version", async () => {
  const source = new PlayedSource("2.0.0");
  const updater = new Updater(source, "1.0.0");
  updater.setAutomatic(true);
  const feed = Promise.withResolvers<OfferedUpdate>();
  source.feed = () => feed.promise;
  const restart = updater.restart();
  updater.beginEnd();
  feed.resolve(offer("3.0.0"));
  // The restart still downloads 3.0.0 and keeps it as the waiting version, but stops short of the
  // installer. The close then hands over 3.0.0, with no new start.
  expect(await restart).toBe(false);
  await updater.installOnClose();
  expect(source.installed).toEqual([["3.0.0", false]]);
});

it("goes on after an installer that refuses, once no look runs any more", async () => {
  const source = new PlayedSource("2.0.0");
  source.refuses = true;
  const updater = new Updater(source, "1.0.0");
  const late = Promise.withResolvers<OfferedUpdate>();
  source.feed = () => late.promise;
  // A signal that has already aborted fires no further event, so the updater has to see that state
  // for itself. The activity stays "Installing" while the look that was given up still runs, which
  // keeps a second one from starting.
  expect(await updater.restart(AbortSignal.abort())).toBe(false);
  expect(updater.state().activity).toBe("Installing");
  late.resolve(offer("3.0.0"));
  // No promise is returned for the late look's end, hence the polling.
  await vi.waitFor(() => expect(updater.state()).toMatchObject({ activity: "Idle", waitingVersion: "3.0.0" }));
});

// With undefined the switch is never set, as before the page has told it, and that counts as off.
it.each([
  [true, [["2.0.0", false]]],
  [false, []],
  [undefined, []],
])("installs at the close when the reader's switch is %s", async (automatic, installed) => {
  const source = new PlayedSource("2.0.0");
  const updater = new Updater(source, "1.0.0");
  if (automatic !== undefined) updater.setAutomatic(automatic);
  await updater.installOnClose();
  expect(source.installed).toEqual(installed);
});

it("looks for nothing where a copy can't be replaced", async () => {
  const source = new PlayedSource("2.0.0");
  const outside = new Updater(source, "1.0.0", updatePlaceOf("macOS", "/Volumes/Talvero/Talvero.app/Talvero"));
  await outside.checkForReader();
  // The one revision comes from telling the reader why no look is made. The waiting 2.0.0 is
  // absent, because the updater drops its source for such a copy.
  expect([outside.state(), source.looks]).toEqual([
    { revision: 1, copy: "OutsideApplications", version: "1.0.0", activity: "Idle", lastCheck: "OutsideApplications" },
    0,
  ]);
  const fromSource = new Updater(undefined, "1.0.0");
  await fromSource.checkForReader();
  expect([await fromSource.restart(), fromSource.state()]).toEqual([
    false,
    { revision: 0, copy: "Development", version: "1.0.0", activity: "Idle" },
  ]);
});

describe("the schedule", () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it("looks each time it is turned on and every two hours, but once at a start", () => {
    let looks = 0;
    const schedule = new UpdateSchedule(async () => {
      looks += 1;
    });
    void schedule.lookAtStart();
    const looksAfter = (act: () => void): number => {
      act();
      return looks;
    };
    // The entries run in order on one schedule. The first report adds no look to the start's own;
    // the interval brings the second. Repeating the same switch changes nothing, and turning it
    // off stops the timer. Turning it on again looks at once, which makes three, and after the
    // close a report is ignored.
    expect([
      looksAfter(() => schedule.report(true)),
      looksAfter(() => vi.advanceTimersByTime(CHECK_INTERVAL_MS)),
      looksAfter(() => schedule.report(true)),
      looksAfter(() => schedule.report(false)),
      looksAfter(() => vi.advanceTimersByTime(CHECK_INTERVAL_MS)),
      looksAfter(() => schedule.report(true)),
      looksAfter(() => {
        schedule.close();
        schedule.report(true);
        vi.advanceTimersByTime(CHECK_INTERVAL_MS);
      }),
    ]).toEqual([1, 2, 2, 2, 2, 3, 3]);
  });
});
