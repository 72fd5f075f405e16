/*
 * Joins the page's core to a core host running the real Matrix core, with a message channel
 * between them in the same process. Each test has a folder of its own, and that folder is all that
 * one run hands to the next, which is how a restart is tested. `startRun` sets `stop`, and the
 * cleanup calls it, so each test must start a run.
 */
import { setTimeout } from "node:timers/promises";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { Core } from "../../common/core/core.ts";
import type { ReadableStore } from "../../common/core/readable-store.ts";
import * as coreModule from "../../matrix-core/module/core-module.ts";
import type { FromCoreHost } from "../../shared/core-host-messages.ts";
import { defaultLookSettings } from "../../shared/look/look-settings.ts";
import { HOST_START } from "../../testing/core-host-run.ts";
import { type CoreFolder, coreFolder } from "../../testing/core-run.ts";
import { RunningHost } from "../core-host/running-host.ts";
import { openPortCore } from "./port-core.ts";

let folder: CoreFolder;
let stop: () => Promise<void>;
beforeEach(() => {
  folder = coreFolder();
});
afterEach(async () => {
  // The host is stopped first, since its files lie in the folder that is removed next.
  await stop();
  await folder.remove();
});

/** Runs the core host with the real Matrix core, and a page's core at its port. */
async function startRun(): Promise<{ readonly core: Core; readonly toMain: readonly FromCoreHost[] }> {
  const { port1, port2 } = new MessageChannel();
  const toMain: FromCoreHost[] = [];
  const port = {
    post: (message: unknown) => port1.postMessage(message),
    listen: (onMessage: (message: unknown) => void) => {
      // Assigning `onmessage` also starts the port; with `addEventListener` a call to `start`
      // would be needed.
      port1.onmessage = ({ data }) => onMessage(data);
    },
    close: () => port1.close(),
  };
  const start = { ...HOST_START, root: folder.path, logFolder: `${folder.path}/logs` };
  const host = await RunningHost.start(coreModule, start, port, (message) => toMain.push(message));
  // A second run replaces this, so the cleanup stops the newest host. A test that restarts must
  // stop the earlier one itself.
  stop = () => host.stop();
  return { core: openPortCore(port2), toMain };
}

async function read<Value>(store: ReadableStore<Value>): Promise<Value> {
  // An empty listener is enough: the subscription is what makes the store follow its stream. The
  // value is read after leaving, so the store must keep its last one.
  const remove = store.subscribe(() => {});
  await vi.waitFor(() => expect(store.snapshot()).toBeDefined());
  remove();
  return store.snapshot();
}

test("the reader's choices are there after a restart, refused ones gone, and the writes of the last moment kept", async () => {
  const { core } = await startRun();
  const look = await read(core.setting("lookSettings"));
  expect(look).toEqual(defaultLookSettings());
  await core.setColourTheme({ id: "ROSE_QUARTZ", baseTheme: "Light" });
  const chosen = { ...defaultLookSettings(), accent: "#E91E63", zoom: 110 };
  // Not awaited, so that the second change is made while this one is still under way.
  const refused = core.setSetting("lookSettings", { ...chosen, roundness: 99 });
  // Repeats the refused roundness, yet succeeds. Only the font size is new against the first
  // change, and only that is expected to last.
  const kept = core.setSetting("lookSettings", { ...chosen, roundness: 99, fontSize: 20 });
  await expect(refused).rejects.toMatchObject({ kind: "InvalidSetting" });
  await kept;
  void core.setSettingFlag("UnderlineLinks", true);
  // Gives the flag's message one turn to leave the page. Its answer is not awaited, since the
  // point is that stopping the host still keeps the write.
  await setTimeout(0);
  await stop();

  const again = await startRun();
  // Accent and zoom are back at their defaults although only the roundness was out of range: a
  // refused change is dropped whole.
  expect(await read(again.core.setting("lookSettings"))).toEqual({ ...defaultLookSettings(), fontSize: 20 });
  expect(await read(again.core.setting("colourTheme"))).toBe("ROSE_QUARTZ");
  expect(await read(again.core.settingFlag("UnderlineLinks"))).toBe(true);
  // The first message to the main process already carries the saved theme, before any page has
  // asked for it.
  expect(again.toMain[0]).toMatchObject({ startLook: { theme: "Light", colourTheme: { id: "ROSE_QUARTZ" } } });
});

test("a page without a session hears so, and its refusals come as the core's errors", async () => {
  const { core } = await startRun();
  // Without a subscriber the account would stay at its initial "Restoring".
  core.account.subscribe(() => {});
  await vi.waitFor(() => expect(core.account.snapshot()).toEqual({ kind: "SignedOut" }));
  await expect(core.personCard("@ada:home")).rejects.toMatchObject({
    kind: "Failed",
    message: "no session is signed in",
  });
  // This call is answered without a session as well, with the home place and no remembered rooms.
  expect(await core.rememberedPlaces()).toEqual({ shown: { kind: "Home" }, spaceRooms: new Map() });
});
