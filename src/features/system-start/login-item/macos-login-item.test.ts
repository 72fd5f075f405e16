/*
 * Takes the macOS login item through off, on and off again on real files, with a path full of
 * characters that XML reserves. In between it tries another program and a path that can't be
 * written.
 */
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { LOGIN_ITEM_FILES_ON_DISK } from "./linux-login-item.ts";
import { createLoginItem } from "./login-item.ts";

test("on macOS a launch agent starts this very copy, whatever its path holds", async () => {
  const home = mkdtempSync(join(tmpdir(), "talvero-agents-"));
  onTestFinished(() => rmSync(home, { recursive: true }));
  const folder = join(home, "LaunchAgents");
  const itemOf = (...program: string[]) =>
    createLoginItem({
      ...{ platform: "macOS", packed: true, appImage: undefined, program },
      ...{ autostartFolder: folder, files: LOGIN_ITEM_FILES_ON_DISK },
    });
  const item = itemOf("/Users/a <b> & c/node", "/T.js");
  expect([await item?.isOn(), await item?.set(false)]).toEqual([false, "Changed"]);
  // Array elements are evaluated from left to right, so `isOn` reads what `set` has just written.
  expect([await item?.set(true), await item?.isOn()]).toEqual(["Changed", true]);
  expect(readFileSync(join(folder, "io.talvero.login.plist"), "utf8")).toContain(`  <key>ProgramArguments</key>
  <array>
    <string>/Users/a &lt;b&gt; &amp; c/node</string>
    <string>/T.js</string>
  </array>
  <key>RunAtLoad</key>
  <true/>
`);
  // The whole file is compared with the text for this program, so an agent for another path reads
  // as off.
  expect(await itemOf("/elsewhere/node", "/T.js")?.isOn()).toBe(false);
  // The control character throws while the text is built, before the file is touched, so the
  // earlier agent stays until the next line removes it.
  expect(await itemOf("/a\0b")?.set(true)).toBe("Refused");
  expect([await item?.set(false), await item?.isOn()]).toEqual(["Changed", false]);
});
