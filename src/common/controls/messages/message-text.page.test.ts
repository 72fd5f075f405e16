import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const openGallery = startGallery();

const copiedText = (page: Page, name: string): Promise<string> =>
  page.getByTestId(name).evaluate((element) => {
    getSelection()?.selectAllChildren(element);
    return getSelection()?.toString() ?? "";
  });

test("a covered spoiler keeps its words from the clipboard and the accessibility tree until it is revealed", async () => {
  const page = await openGallery("messages");
  const message = page.getByTestId("spoilers");
  const covered = message.getByRole("button", { name: "Spoiler", exact: true });
  expect(await covered.count()).toBe(3);
  expect(await message.ariaSnapshot()).not.toContain("butler");
  expect(await copiedText(page, "spoilers")).not.toContain("butler");
  await page.clock.install();
  await covered.last().hover();
  await page.clock.runFor(1000);
  expect(await page.getByRole("tooltip").count(), "a covered link tells its address").toBe(0);

  const scrolled = () => page.evaluate(() => window.scrollY);
  await covered.first().focus();
  const before = await scrolled();
  await page.keyboard.press("Space");
  expect(await covered.count()).toBe(2);
  expect(await scrolled()).toBe(before);
  expect(await page.evaluate(() => document.activeElement?.getAttribute("data-spoiler"))).toBe("Revealed");
  expect(await message.ariaSnapshot()).toContain("butler");
  expect(await copiedText(page, "spoilers")).toContain("butler");

  await covered.last().click();
  await message.locator("[data-run=Link]").hover();
  await page.getByRole("tooltip", { name: "https://example.org" }).waitFor();
});

test("a spoiler in a quote stays covered, and pressing it jumps to the quoted message", async () => {
  const page = await openGallery("messages");
  const reply = page.getByRole("button", { name: "Jump to the message of Grace Hopper" });
  const spoiler = reply.locator("[data-spoiler]");
  expect(await spoiler.getAttribute("role")).toBeNull();
  await spoiler.click();
  expect(await spoiler.getAttribute("data-spoiler")).toBe("Covered");
  expect(await page.getByLabel("Told").textContent()).toBe("jump 0");
});

test("styles nest, the mark of an edited message follows its last words, and code is copied as it was written", async () => {
  const page = await openGallery("messages");
  await page.getByTestId("styles").locator("strong > em > u > s", { hasText: "all four" }).waitFor();
  expect(await page.getByTestId("blocks").locator("p").last().textContent()).toBe("See you there. (edited)");
  const code = page.getByTestId("code");
  expect(await code.locator("pre + p").textContent()).toBe(" (edited)");
  await code.getByRole("button", { name: "Copy Code" }).click();
  const told = await page.getByLabel("Told").textContent();
  expect(told).toBe(await code.locator("pre code").textContent());
  expect(told).toContain('\n  const words = ["Hello"');
});

test("code is read once, however often its message is drawn", async () => {
  const page = await openGallery("messages");
  // A spoiler that is revealed draws all messages of its view. Reading code tries hundreds of patterns on it.
  const tries = await page.evaluate(async () => {
    const { exec } = RegExp.prototype;
    let count = 0;
    RegExp.prototype.exec = function counted(text) {
      count += 1;
      return exec.call(this, text);
    };
    document.querySelector<HTMLElement>("[data-testid=spoilers] [role=button]")?.click();
    await new Promise(requestAnimationFrame);
    return count;
  });
  expect(await page.getByTestId("spoilers").locator("[data-spoiler=Revealed]").count()).toBe(1);
  expect(tries).toBeLessThan(100);
});

test("a row that can't be drawn takes no other with it, and is tried again with other content", async () => {
  const page = await openGallery("messages");
  await page.getByText("This message could not be shown.").waitFor();
  await page.getByRole("button", { name: "Mend" }).click();
  await page.getByText("Drawn after all").waitFor();
});
