import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { findingsOn } from "../../testing/accessibility.ts";
import { builtPages } from "../../testing/built-page.ts";
import { ScriptedCore } from "../../testing/scripted-core.ts";
import { livelyAccount } from "../../testing/stories.ts";

const openPage = builtPages();

/** Checks the page as it stands in each theme. */
async function isSound(page: Page, what: string): Promise<void> {
  await page.mouse.move(0, 0);
  for (const theme of ["light", "ash", "dark", "onyx"]) {
    await page.evaluate((name) => {
      document.documentElement.dataset.theme = name;
    }, theme);
    // A colour that fades over is none to measure.
    await page.waitForFunction(() => document.getAnimations().every(({ playState }) => playState !== "running"));
    expect(await findingsOn(page, { colours: true }), `${what}, ${theme}`).toEqual([]);
  }
}

test("the signed-in pages and their cards can be read, named and reached in each theme", {
  timeout: 240_000,
}, async () => {
  const page = await openPage(livelyAccount(), { reducedMotion: true });
  const message = page.getByText("The peppers are sulking, as every year.");
  await page.getByText("5 replies").click();
  await page.getByRole("complementary", { name: "Thread" }).waitFor();
  await isSound(page, "a room with a thread");
  await message.click({ button: "right" });
  await isSound(page, "a message's menu");
  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Direct Messages" }).click();
  await page.getByRole("textbox", { name: "Search" }).waitFor();
  await isSound(page, "the Friends page");
  await page.getByRole("button", { name: "Create Message" }).click();
  await page.getByRole("dialog").waitFor();
  await isSound(page, "a new message");
});

test("so can those before the workspace", { timeout: 120_000 }, async () => {
  const signIn = await openPage(new ScriptedCore().starts("account", { kind: "SignedOut" }));
  await signIn.getByRole("textbox", { name: "Homeserver" }).waitFor();
  await isSound(signIn, "signing in");
  const recovery = await openPage(
    livelyAccount().starts("recoveryStep", { kind: "SetUp" }).answers("setUpRecovery", "EsTh a8cs"),
  );
  await recovery.getByRole("button", { name: "Set up recovery" }).click();
  await recovery.getByRole("dialog").waitFor();
  await isSound(recovery, "a recovery key");
});
