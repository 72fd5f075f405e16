/*
 * Drives the built page against a scripted core and a stub bridge, and checks what the reader sees
 * of updates. The state at the start is scripted before the page opens; later ones are pushed with
 * `tells`, and the tests read the page or count the calls that reached the bridge. A pushed state
 * needs a higher `revision` than the one shown, or it is ignored.
 */
import type { Page } from "playwright-core";
import { beforeEach, expect, it, vi } from "vitest";
import { LEAST_SIZE } from "../../../composition/main/window-zoom.ts";
import type { UpdateState } from "../../../shared/bridge/payloads.ts";
import { builtPages } from "../../../testing/built-page.ts";
import type { ScriptedCore } from "../../../testing/scripted-core.ts";
import { livelyAccount } from "../../../testing/stories.ts";
import { StubBridge } from "../../../testing/stub-bridge.ts";

const openPage = builtPages();

const INSTALLED: UpdateState = { revision: 1, copy: "Installed", version: "1.2.3", activity: "Idle" };
const WAITING: UpdateState = { ...INSTALLED, revision: 2, waitingVersion: "1.3.0" };

let core: ScriptedCore;
let bridge: StubBridge;
// Both are made anew for each test, so that scripted answers and counted calls don't carry over.
beforeEach(() => {
  core = livelyAccount();
  bridge = new StubBridge();
});

/**
 * Waits for the user panel before it presses the shortcut, and ends only when the version line is
 * there, since the section draws nothing until the state is read.
 */
async function openUpdates(state: UpdateState, size = {}): Promise<Page> {
  bridge.answers("currentUpdateState", state);
  const page = await openPage(core, { bridge, ...size });
  await page.getByRole("region", { name: "User panel" }).waitFor();
  await page.keyboard.press("Control+,");
  await page.getByRole("navigation").getByRole("button", { name: "Updates", exact: true }).click();
  await page.getByText(`Talvero ${state.version}`, { exact: true }).waitFor();
  return page;
}

const button = (page: Page, name: string) => page.getByRole("dialog").getByRole("button", { name, exact: true });
/**
 * Looks inside the dialog only, so a toast elsewhere with the same words doesn't count.
 */
const says = (page: Page, text: string) => page.getByRole("dialog").getByRole("status").getByText(text).waitFor();

it("looks for a version, shows its way, and restarts into it", async () => {
  const page = await openUpdates(INSTALLED);
  await button(page, "Check for updates").click();
  await expect.poll(() => bridge.called("checkForUpdates")).toHaveLength(1);
  await bridge.tells("onUpdateState", { ...INSTALLED, revision: 3, activity: "Downloading", percent: 40 });
  await says(page, "Downloading update… 40 %");
  // Any activity other than "Idle" locks the check button.
  expect(await button(page, "Check for updates").isDisabled()).toBe(true);
  // An older state that comes late changes nothing.
  await bridge.tells("onUpdateState", INSTALLED);
  await says(page, "Downloading update… 40 %");
  // WAITING has revision 2, which would be older than the 3 already shown, so it is raised to 4.
  await bridge.tells("onUpdateState", { ...WAITING, revision: 4 });
  await says(page, "Talvero 1.3.0 is ready. It installs when you close Talvero.");
  // The button was disabled during the download; once the state is idle again it has to have the
  // focus back.
  await vi.waitFor(async () =>
    expect(await button(page, "Check for updates").evaluate((each) => each === document.activeElement)).toBe(true),
  );
  await button(page, "Restart to update").click();
  await expect.poll(() => bridge.called("restartToUpdate")).toHaveLength(1);
});

it("flips the switch only once the choice is kept, and says when it isn't", async () => {
  const page = await openUpdates(WAITING);
  const toggle = page.getByRole("switch", { name: "Update automatically" });
  core.refuses("setSetting", "Store");
  await toggle.click();
  await page.getByRole("alert").getByText("The setting could not be kept.").waitFor();
  // The refused write never reached the store, so the switch still shows its old value.
  expect(await toggle.getAttribute("aria-checked")).toBe("true");
  core.answers("setSetting", undefined);
  await toggle.click();
  // With the switch now off, the same waiting version is described as needing a restart instead of
  // installing on close.
  await says(page, "Talvero 1.3.0 is ready. Restart to update to install it.");
  expect(await page.getByRole("alert").count()).toBe(0);
});

it("tells of a waiting version once, and offers the restart in the window's band", async () => {
  bridge.answers("currentUpdateState", INSTALLED);
  const page = await openPage(core, { bridge });
  await page.getByRole("region", { name: "User panel" }).waitFor();
  const toast = page.getByText("Talvero 1.3.0 is ready. It installs when you close Talvero.");
  await bridge.tells("onUpdateState", WAITING);
  await toast.waitFor();
  await toast.waitFor({ state: "detached" });
  // The same version under another activity: the band's button locks, and no second toast may
  // come.
  await bridge.tells("onUpdateState", { ...WAITING, revision: 3, activity: "Checking" });
  const ready = page.getByRole("button", { name: "Update Ready!" });
  await vi.waitFor(async () => expect(await ready.isDisabled()).toBe(true));
  await bridge.tells("onUpdateState", { ...WAITING, revision: 4 });
  await ready.click();
  await expect.poll(() => bridge.called("restartToUpdate")).toHaveLength(1);
  expect(await toast.count()).toBe(0);
});

it("leaves the restart in view in a small window while it tells of the version that has just come", async () => {
  const page = await openUpdates(INSTALLED, LEAST_SIZE);
  const section = (name: string) => page.getByRole("navigation").getByRole("button", { name, exact: true }).click();
  await section("System");
  // Scripted as well as pushed, so that reading the state anew gives the waiting version too.
  bridge.answers("currentUpdateState", WAITING);
  await bridge.tells("onUpdateState", WAITING);
  await section("Updates");
  const areApart = async (): Promise<boolean> => {
    const toast = await page.locator("[aria-live] > [role=status]").boundingBox();
    const restart = await button(page, "Restart to update").boundingBox();
    if (!toast || !restart) throw new Error("they are not both there");
    // Apart means that one box ends before the other begins. With a button from 300 to 344, a
    // toast that starts at 344 passes and one that starts at 340 doesn't, unless it ends by 300.
    return toast.y >= restart.y + restart.height || toast.y + toast.height <= restart.y;
  };
  await expect.poll(areApart).toBe(true);
});

it("says where a copy lies that can't update itself", async () => {
  // `lastCheck` gives the status line, while `copy` locks the switch and gives the notice outside
  // the settings.
  const page = await openUpdates({ ...INSTALLED, copy: "OutsideApplications", lastCheck: "OutsideApplications" });
  await says(page, "Talvero cannot install updates outside the Applications folder.");
  expect(await page.getByRole("switch", { name: "Update automatically" }).isDisabled()).toBe(true);
  await page.keyboard.press("Escape");
  await page.getByText("Talvero is not in your Applications folder, so it cannot update itself.").waitFor();
});

it("tells the reader outside of the settings too that the feed is out of date", async () => {
  // The copy stays "Installed", so the notice can come from `lastCheck` alone.
  const page = await openUpdates({ ...INSTALLED, lastCheck: "Outdated" });
  await says(page, "The update feed is out of date.");
  await page.keyboard.press("Escape");
  await page.getByText("Talvero has had no valid news of updates for over two weeks.").waitFor();
});
