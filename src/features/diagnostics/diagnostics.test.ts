import { mkdirSync, mkdtempSync, readdirSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it } from "vitest";
import { localDay } from "../../shared/log.ts";
import { pruneCrashDumps } from "./crash-dumps.ts";
import { DiagnosticsService } from "./diagnostics-service.ts";
import { prettyNameOf, type SystemFacts, systemLine } from "./system-facts.ts";

let folder: string;
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "talvero-diagnostics-"));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * Months count from zero here, so this is 3 February, 04:05:06.007 in local time. The expected
 * texts are local too, which makes them hold in any time zone.
 */
const NOW = new Date(2026, 1, 3, 4, 5, 6, 7).getTime();

/** The service over the test's folder; its clipboard takes what `takes` makes of a text. */
function serviceWith(takes = (text: string): string => text) {
  let held = "";
  const service = new DiagnosticsService({
    appVersion: "1.2.3",
    systemFacts: async () => ({ platform: "Linux", kernel: "6.1", prettyName: "Debian" }),
    logFolder: folder,
    crashFolder: join(folder, "crashes"),
    clipboard: {
      write: async (text) => {
        held = takes(text);
      },
      read: async () => held,
    },
    openFolder: async () => "no file manager",
    now: () => NOW,
  });
  return { service, held: () => held };
}

/**
 * The file name carries the day of NOW, the same clock that the service gets, so the service takes
 * the file for today's log.
 */
const writeLog = (prefix: string, lines: readonly string[]): void =>
  writeFileSync(join(folder, `talvero-${prefix}-${localDay(NOW)}.log`), lines.map((line) => `${line}\n`).join(""));
const at = (millisecond: number): string => `2026-02-03 04:05:06.${`${millisecond}`.padStart(3, "0")}`;

describe("the debug text", () => {
  it("merges today's logs in time order, with each record's further lines behind it", async () => {
    // Seven lines remain of eight, as the empty one is dropped. The untimed lines take the time of
    // the record above them, and of the two records at millisecond 2 the host's comes first,
    // because equal times keep the order in which the logs are read.
    writeLog("main", [`${at(2)} main 2`, "  its stack", "", `${at(3)} main 3`]);
    writeLog("host", [`${at(2)} host 2`, "  of the host", `${at(5)} host 5`]);
    writeLog("core", [`${at(4)} core 4`]);
    const { service, held } = serviceWith();
    service.coreOpened({ product: "1.0", sdkCommit: "0123456789" });
    expect(await service.copyDebugInformation()).toBe(true);
    expect(held().split("\n")).toEqual([
      "Talvero 1.2.3",
      "Core 1.0 (matrix-js-sdk 0123456)",
      "Debian (Linux 6.1)",
      "No crash recorded.",
      "",
      "Last 7 lines of today's logs:",
      `${at(2)} host 2`,
      "  of the host",
      `${at(2)} main 2`,
      "  its stack",
      `${at(3)} main 3`,
      `${at(4)} core 4`,
      `${at(5)} host 5`,
    ]);
  });

  it("shows the newest 200 lines of a long log, whatever their length", async () => {
    const long = Array.from({ length: 3000 }, (_, line) =>
      line % 300 === 0 ? `${at(line / 300)} r` : `é${"x".repeat(line % 500)} ${line}`,
    );
    writeLog("core", long);
    const text = await serviceWith().service.debugInformation();
    const lines = text.split("\n");
    expect(lines.slice(0, 2)).toEqual(["Talvero 1.2.3", "Core not open yet"]);
    expect(lines[5]).toBe("Last 200 lines of today's logs:");
    expect(lines.slice(6)).toEqual(long.slice(-200));
  });

  it("names the newest crash, and counts no lines without logs", async () => {
    mkdirSync(join(folder, "crashes/pending"), { recursive: true });
    writeFileSync(join(folder, "crashes/pending/a.dmp"), "");
    // The time of a crash is the file's modification time, which is set here in seconds; the
    // fraction keeps the 7 milliseconds.
    utimesSync(join(folder, "crashes/pending/a.dmp"), NOW / 1000, NOW / 1000);
    const lines = (await serviceWith().service.debugInformation()).split("\n");
    expect(lines.slice(3)).toEqual(["Last crash: 2026-02-03 04:05:06.007, a.dmp", "", "Last 0 lines of today's logs:"]);
  });

  it("tells when the clipboard holds something else", async () => {
    // The service reads the clipboard back after writing, so a different text there makes the
    // answer false even though the write itself succeeded.
    expect(await serviceWith(() => "taken by another").service.copyDebugInformation()).toBe(false);
    expect(await serviceWith().service.openLogFolder()).toBe(false);
  });
});

it("keeps the ten newest crash dumps, each with its companion", async () => {
  // Ages run from 0 to 11 seconds, with even ones in one subfolder and odd ones in the other. The
  // two oldest, 10 and 11, thus lie in different folders, which shows that the ten are counted
  // over both together.
  for (let age = 0; age < 12; age += 1) {
    const place = join(folder, age % 2 ? "pending" : "done");
    mkdirSync(place, { recursive: true });
    for (const ending of ["dmp", "meta"]) writeFileSync(join(place, `${age}.${ending}`), "");
    utimesSync(join(place, `${age}.dmp`), NOW / 1000 - age, NOW / 1000 - age);
  }
  expect(await pruneCrashDumps(folder)).toBe(2);
  // The folders' own names hold no digit and drop out, which leaves ten dumps with ten companions.
  const left = readdirSync(folder, { recursive: true }).filter((name) => /\d/.test(`${name}`));
  expect(left.length).toBe(20);
  expect(left.some((name) => /1[01]\./.test(`${name}`))).toBe(false);
  expect(await pruneCrashDumps(join(folder, "missing"))).toBe(0);
});

it.each<[SystemFacts, string]>([
  [{ platform: "Linux", kernel: "6.1" }, "Linux 6.1"],
  [{ platform: "macOS", version: "15.1", build: "24B83" }, "macOS 15.1 (24B83)"],
  [{ platform: "Windows", release: "10.0.21999" }, "Windows 10 (10.0.21999)"],
  [{ platform: "Windows", release: "10.0.22000" }, "Windows 11 (10.0.22000)"],
])("names the system %o", (facts, line) => {
  expect(systemLine(facts)).toBe(line);
});

// The first matching line wins, and quotes go only as a pair: a lone opening quote stays part of
// the name.
it.each([
  ['A=1\nPRETTY_NAME="Debian GNU/Linux 12"\nPRETTY_NAME=x', "Debian GNU/Linux 12"],
  ["PRETTY_NAME='Arch'", "Arch"],
  ['PRETTY_NAME="half', '"half'],
  ["NAME=x", ""],
])("reads the distribution's name of %j", (text, name) => {
  expect(prettyNameOf(text)).toBe(name);
});
