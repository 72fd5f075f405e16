/*
 * Tries the engine's search and launch with small shell scripts and the command `true` in place of
 * a browser. A launch writes the profile's preferences before it spawns the program, so they can
 * be read even after one that ends at once. All tests share one temporary folder, and each keeps
 * to names of its own in it.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, dirname, join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { findEngine, snapFolderOf } from "./find-engine.ts";
import { type Engine, launchEngine } from "./launch-engine.ts";

const folder = mkdtempSync(join(tmpdir(), "talvero-engine-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

const launch = (program: string, profile: string): Promise<Engine> =>
  launchEngine({
    program,
    profile,
    crashFolder: join(folder, "crashes"),
    hardwareAcceleration: false,
    reachableHosts: [],
    spelling: false,
    testPort: false,
    switches: [],
  });

/** A command in a folder of its own, as an installed browser is one. */
function command(path: string, text: string): string {
  const file = join(folder, path);
  mkdirSync(dirname(file), { recursive: true });
  // Both the search and the launch need the execute permission.
  writeFileSync(file, `#!/bin/sh\n${text}\n`, { mode: 0o755 });
  return file;
}

/** The preferences that an engine finds which starts on this profile. */
async function preferencesAtStart(name: string, kept?: string): Promise<string> {
  const profile = join(folder, name);
  const file = join(profile, "Default/Preferences");
  if (kept !== undefined) {
    mkdirSync(join(profile, "Default"), { recursive: true });
    writeFileSync(file, kept);
  }
  const engine = await launch("true", profile);
  await engine.ended;
  return readFileSync(file, "utf8");
}

const OWN_THEME = { theme: { system_theme: 0 } };

test("every profile has the engine's own theme, and an older one keeps all else", async () => {
  const first = JSON.parse(await preferencesAtStart("new"));
  expect(first).toMatchObject({ signin: { allowed: false }, extensions: OWN_THEME });
  const kept = { browser: { x: 1 }, extensions: { settings: { y: 2 }, theme: { system_theme: 1 } } };
  // First preferences go only to a profile without a file, so no `signin` appears here;
  // `system_theme` goes from 1 to 0 and its neighbours stay.
  expect(JSON.parse(await preferencesAtStart("older", JSON.stringify(kept)))).toEqual({
    browser: { x: 1 },
    extensions: { settings: { y: 2 }, ...OWN_THEME },
  });
  // Two NUL characters are no JSON: the parse throws, and the file is left before anything is
  // written.
  expect(await preferencesAtStart("damaged", "\0\0")).toBe("\0\0");
});

test("a browser that is no snap is preferred, and a command that only asks for one is none", () => {
  const snap = command("snap/bin/chromium", "");
  const chrome = command("bin/google-chrome", "");
  command("asking/chromium-browser", "/snap/bin/chromium || echo please install the snap");
  const found = (...folders: readonly string[]) =>
    findEngine({ PATH: folders.map((each) => join(folder, each)).join(delimiter) });
  // On Linux `chromium` is looked for before `google-chrome`, so the snap is found first and still
  // loses its place.
  expect(found("snap/bin", "asking", "bin")).toBe(chrome);
  expect(found("snap/bin", "asking")).toBe(snap);
  expect(() => found("asking")).toThrow("please install");
  expect([snap, chrome].map(snapFolderOf)).toEqual([expect.stringMatching(/snap\/chromium\/common$/), undefined]);
});

test("an engine that an administrator keeps from other programs is ended as soon as it says so", async () => {
  const words = "DevTools remote debugging is disallowed by the system admin.";
  // With `exec`, `sleep` takes over the shell's process, so the kill reaches it; as a child it
  // could run on for a minute.
  const engine = await launch(
    command("forbidden", `echo "${words}" >&2; exec sleep 60`),
    join(folder, "forbidden-profile"),
  );
  // A killed process has no exit code of its own: SIGKILL is signal 9, which gives 137.
  expect(await engine.ended).toBe(128 + 9);
  expect(engine.isForbidden()).toBe(true);
});
