import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { launchEngine } from "./launch-engine.ts";

const folder = mkdtempSync(join(tmpdir(), "talvero-engine-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

/** The preferences that an engine finds which starts on this profile. */
async function preferencesAtStart(name: string, kept?: string): Promise<string> {
  const profile = join(folder, name);
  const file = join(profile, "Default/Preferences");
  if (kept !== undefined) {
    mkdirSync(join(profile, "Default"), { recursive: true });
    writeFileSync(file, kept);
  }
  const engine = await launchEngine({
    program: "true",
    profile,
    crashFolder: join(folder, "crashes"),
    hardwareAcceleration: false,
    reachableHosts: [],
    spelling: false,
    testPort: false,
    switches: [],
  });
  await engine.ended;
  return readFileSync(file, "utf8");
}

const OWN_THEME = { theme: { system_theme: 0 } };

test("every profile has the engine's own theme, and an older one keeps all else", async () => {
  const first = JSON.parse(await preferencesAtStart("new"));
  expect(first).toMatchObject({ signin: { allowed: false }, extensions: OWN_THEME });
  const kept = { browser: { x: 1 }, extensions: { settings: { y: 2 }, theme: { system_theme: 1 } } };
  expect(JSON.parse(await preferencesAtStart("older", JSON.stringify(kept)))).toEqual({
    browser: { x: 1 },
    extensions: { settings: { y: 2 }, ...OWN_THEME },
  });
  expect(await preferencesAtStart("damaged", "\0\0")).toBe("\0\0");
});
