/*
 * Opens the built page in a browser to check that it starts, and that values keep their types on
 * the way out to the scripted core and the stub bridge.
 */
import { expect, test } from "vitest";
import { builtPages } from "./built-page.ts";
import { ScriptedCore } from "./scripted-core.ts";
import { StubBridge } from "./stub-bridge.ts";

const openPage = builtPages();

test("the page starts and waits for its core", async () => {
  const page = await openPage(new ScriptedCore().starts("account", { kind: "Restoring" }));
  await page.getByText("Restoring the session...").waitFor();
});

test("bytes and absent values cross to the scripted core and the stub bridge as they are", async () => {
  const core = new ScriptedCore();
  const page = await openPage(core, { bridge: new StubBridge().answers("logFolder", "/here") });
  const folder = await page.evaluate(() => {
    const { toCore, talvero } = window as unknown as {
      toCore(message: unknown): void;
      talvero: { logFolder(): Promise<string> };
    };
    // JSON would make null of the `undefined` and a plain object of the bytes; 0 and 255 are the
    // ends of a byte's range.
    toCore({ type: "request", id: 1, method: "avatar", args: ["mxc://a/b", undefined, new Uint8Array([3, 0, 255])] });
    return talvero.logFolder();
  });
  expect(folder).toBe("/here");
  expect(await core.asked("avatar")).toEqual(["mxc://a/b", undefined, new Uint8Array([3, 0, 255])]);
});
