/*
 * Tries in a real browser what becomes of keys that are typed while the script of a dialogue is
 * still on its way. A shared helper opens the page, holds the script's request back and returns
 * once it has been made. Each test then types, decides whether the script arrives or fails, and
 * looks where the keys ended up.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { builtPages } from "../../testing/built-page.ts";
import { livelyAccount } from "../../testing/stories.ts";

const openPage = builtPages();

/** Opens the page with the script of a dialogue held back until it is said what becomes of it. */
async function openWithHeldScript(
  script = /\/quick-switcher-dialog-.*\.js$/,
  open = (page: Page) => page.keyboard.press("Control+k"),
) {
  const { promise: asked, resolve: ask } = Promise.withResolvers<void>();
  // The two values are the names of the route's own methods: one lets the request go on, the other
  // makes it fail.
  const { promise: fate, resolve: decide } = Promise.withResolvers<"fallback" | "abort">();
  const prepare = (page: Page) =>
    page.route(script, async (route) => {
      // After a failed preload the page asks once more.
      ask();
      // A second request finds the promise settled already and meets the same fate at once.
      await route[await fate]();
    });
  const core = livelyAccount();
  const page = await openPage(core, { prepare });
  const box = page.getByRole("textbox", { name: /^Message/ });
  // The message box has to have the focus first, as keys that aren't held go there.
  await box.and(page.locator(":focus")).waitFor();
  await open(page);
  await asked;
  return { core, page, box, decide };
}

test("what is typed into a view whose script is still to come is in its field once it shows", async () => {
  const { page, box, decide } = await openWithHeldScript();
  await page.keyboard.type("gaX");
  // Expecting "gar" from "gaX", Backspace and "r" shows that editing keys count too, not just
  // letters.
  await page.keyboard.press("Backspace");
  await page.keyboard.type("r");
  expect(await page.getByRole("dialog").count()).toBe(0);
  decide("fallback");
  await page.getByRole("dialog").waitFor();
  await expect.poll(() => page.locator(":focus").inputValue()).toBe("gar");
  expect(await box.innerText()).not.toContain("g");
});

test("Enter behind the last word of a form that is still to come hands it in", async () => {
  const { core, page, decide } = await openWithHeldScript(/\/join-or-create-dialog-.*\.js$/, (page) =>
    page.getByRole("button", { name: "Join or create a space" }).click(),
  );
  await page.keyboard.type("Allotment");
  await page.keyboard.press("Enter");
  // Asked for before the script is let through, since the form may be handed in as soon as it
  // shows.
  const creating = core.holds("createSpace");
  decide("fallback");
  expect((await creating).args).toEqual(["Allotment", ""]);
});

test("what is typed after the view was closed again before its script came is in the message box", async () => {
  const { page, box, decide } = await openWithHeldScript();
  await page.keyboard.type("ga");
  await page.keyboard.press("Escape");
  await page.keyboard.type("hello");
  decide("fallback");
  // Exactly this word: the "ga" typed before Escape must not turn up here.
  await expect.poll(() => box.innerText()).toBe("hello");
  expect(await page.getByRole("dialog").count()).toBe(0);
});

test("a view whose script can't be loaded leaves the page as it was, with the keys in it", async () => {
  const { page, box, decide } = await openWithHeldScript();
  await page.keyboard.type("hello");
  decide("abort");
  await expect.poll(() => box.innerText()).toContain("hello");
  // Typed after the failure, these keys have to land behind the ones given back.
  await page.keyboard.type(" again");
  await expect.poll(() => box.innerText()).toContain("hello again");
});
