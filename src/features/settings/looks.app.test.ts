/*
 * Runs the real app against a homeserver, changes its look through the settings and reads the
 * result from the page's root element. The same values must hold right after the changes and again
 * after a restart, which shows that they were both applied and kept.
 */
import type { Page } from "playwright-core";
import { expect, inject, it, onTestFinished } from "vitest";
import { openAppRun } from "../../testing/app-run.ts";
import { newAccount } from "../../testing/homeserver.ts";
import { signIn } from "../../testing/sign-in.ts";

/** What the reader's choices come to in the window. */
const look = (page: Page) =>
  page.evaluate(() => {
    // The callback runs inside the page, so it can use browser globals but nothing from this
    // test's scope.
    const root = document.documentElement;
    const token = (name: string) => getComputedStyle(root).getPropertyValue(name);
    const { theme, colourTheme, motion } = root.dataset;
    return {
      ...{ theme, colourTheme, motion },
      accent: token("--role-accent"),
      radius: token("--radius-medium"),
      textSize: token("--font-size-chat-body"),
      zoom: Math.round(window.devicePixelRatio * 100),
    };
  });

it("gives the whole window the reader's look at once, and again at the next start", async () => {
  const run = await openAppRun();
  // Registered straight after opening, so the run is closed even when a later step fails.
  onTestFinished(() => run.close());
  const app = run.start();
  const page = await app.page();
  await signIn(page, await newAccount(inject("homeserver"), "mara"));
  await page.getByRole("region", { name: "User panel" }).waitFor();
  await page.keyboard.press("Control+,");
  const settings = page.getByRole("dialog", { name: "Settings", exact: true });
  const button = (name: string) => settings.getByRole("button", { name, exact: true });
  await button("Appearance").click();
  await button("Ember Violet").click();
  await button("Teal").click();
  await settings.getByRole("slider", { name: "Corner Roundness" }).press("ArrowLeft");
  await button("Accessibility").click();
  await settings.getByRole("slider", { name: "Text size in chat" }).press("ArrowRight");
  await settings.getByRole("slider", { name: "Zoom level" }).press("ArrowRight");
  await settings.getByRole("switch", { name: "Enable Reduced Motion" }).click();
  // Each slider was moved by one key press. The zoom is the pixel ratio times 100, rounded, so a
  // ratio of 1.1 reads as 110 without floating-point noise.
  const chosen = {
    theme: "dark",
    colourTheme: "EMBER_VIOLET",
    motion: "reduced",
    accent: "#1abc9c",
    radius: "4px 4px 4px 4px",
    textSize: "18px",
    zoom: 110,
  };
  // Polled, as the changes may reach the page some time after the last click.
  await expect.poll(() => look(page)).toEqual(chosen);

  await page.keyboard.press("Escape");
  await page.getByRole("button", { name: "Close", exact: true }).click();
  // Waits for the first app to end, and to end without an error, before the same run starts a
  // second one.
  expect(await app.exitCode).toBe(0);
  const back = await run.start().page();
  await back.getByRole("region", { name: "User panel" }).waitFor();
  // Nothing is chosen in the second start, so these values can only come from what the first one
  // kept.
  await expect.poll(() => look(back)).toEqual(chosen);
});
