/*
 * Checks in a real browser how message texts look, copy and answer to keys and pointer. Tests open
 * one of two gallery pages, "messages" with its ready-made samples or "message-list", to which
 * they hand items of their own through `window.list.show`. Elements are found by test id, role or
 * `data-` attributes, so these are part of what the tests rely on. Where only the drawn result
 * counts, a screenshot's pixels are measured.
 */
import type { Page } from "playwright-core";
import sharp from "sharp";
import { expect, test } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";
import { messageItem, textBlock, textRun } from "../../../testing/messages.ts";

const openGallery = startGallery();

/**
 * Stands in for a copy by reading the selection as text, and leaves the element selected in the
 * page.
 */
const copiedText = (page: Page, name: string): Promise<string> =>
  page.getByTestId(name).evaluate((element) => {
    getSelection()?.selectAllChildren(element);
    return getSelection()?.toString() ?? "";
  });

test("a covered spoiler keeps its words from the clipboard and the accessibility tree until it is revealed", async () => {
  const page = await openGallery("messages");
  const message = page.getByTestId("spoilers");
  const covered = message.getByRole("button", { name: "Spoiler", exact: true });
  // Each run of a covered spoiler is a button of its own: two runs of the first spoiler and the
  // one with the link make 3.
  expect(await covered.count()).toBe(3);
  expect(await message.ariaSnapshot()).not.toContain("butler");
  expect(await copiedText(page, "spoilers")).not.toContain("butler");
  // With the page's clock in hand, a whole second passes before the count, so a tooltip that waits
  // a while would have shown by then.
  await page.clock.install();
  await covered.last().hover();
  await page.clock.runFor(1000);
  expect(await page.getByRole("tooltip").count(), "a covered link tells its address").toBe(0);

  const scrolled = () => page.evaluate(() => window.scrollY);
  await covered.first().focus();
  // Read after the focus, which may scroll by itself. Space scrolls a page unless the spoiler's
  // key handler prevents it.
  const before = await scrolled();
  await page.keyboard.press("Space");
  // Its bold words go with it.
  expect(await covered.count()).toBe(1);
  expect(await scrolled()).toBe(before);
  // Covered and revealed are the same element, and its tabindex of -1 lets it keep the focus
  // though it is no button any more.
  expect(await page.evaluate(() => document.activeElement?.getAttribute("data-spoiler"))).toBe("Revealed");
  expect(await message.ariaSnapshot()).toContain("butler");
  expect(await copiedText(page, "spoilers")).toContain("butler");

  await covered.last().click();
  await message.locator("[data-run=Link]").hover();
  // The name matches as a part, so the slash that URL parsing appends to the address does no harm.
  await page.getByRole("tooltip", { name: "https://example.org" }).waitFor();
});

test("a copied list has its numbers beside its words", async () => {
  const page = await openGallery("messages");
  // The `s` flag lets `.+` run across lines from the bullet to the ninth item; 9 and 10 together
  // show that the count goes on.
  expect(await copiedText(page, "blocks")).toMatch(/\n• a jacket\n.+\n9\. bread\n10\. cheese\n/s);
});

test("a name from right to left at a message's beginning doesn't turn the message round", async () => {
  const page = await openGallery("messages");
  const message = page.getByTestId("mention");
  // Equal left edges mean that the name still begins the line at the left. Had it set the
  // paragraph's direction, it would stand at the right.
  const [whole, name] = [await message.boundingBox(), await message.locator("[data-run=Mention]").boundingBox()];
  expect(name?.x).toBe(whole?.x);
});

test("nothing of a covered spoiler shows, not even the colours of an emoji in code", async () => {
  const page = await openGallery("messages");
  for (const spoiler of await page.getByTestId("spoilers").locator("[data-spoiler]").all()) {
    // An inline element has one rectangle for each line it covers, and the first is enough here.
    // The copies are plain objects that can leave the page.
    const [{ x, y, width, height }] = (await spoiler.evaluate((element) =>
      [...element.getClientRects()].map(({ x, y, width, height }) => ({ x, y, width, height })),
    )) as [{ x: number; y: number; width: number; height: number }];
    // Without the rounded corners and the line round it.
    const clip = { x: x + 4, y: y + 4, width: width - 8, height: height - 8 };
    const { channels } = await sharp(await page.screenshot({ clip })).stats();
    // A single flat colour has the same lowest and highest value in each channel, a difference of
    // 0; one differing pixel inside the clip makes it more.
    expect(channels.map(({ min, max }) => max - min)).toEqual(channels.map(() => 0));
  }
});

test("a spoiler in a quote stays covered, and pressing it jumps to the quoted message", async () => {
  const page = await openGallery("messages");
  const reply = page.getByRole("button", { name: "Jump to the message of Grace Hopper" });
  const spoiler = reply.locator("[data-spoiler]");
  // A quote hands its spoilers no way to reveal them, so they get no role, and the click rises to
  // the button around the line.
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
  // A message that ends in a code block has no last paragraph to take the mark, so it gets one of
  // its own, blank included.
  expect(await code.locator("pre + p").textContent()).toBe(" (edited)");
  await code.getByRole("button", { name: "Copy Code" }).click();
  const told = await page.getByLabel("Told").textContent();
  expect(told).toBe(await code.locator("pre code").textContent());
  // Guards the line break and the indentation, which the comparison alone would miss if both sides
  // had lost them.
  expect(told).toContain('\n  const words = ["Hello"');
});

test("code that no grammar reads in time stays plain, and holds up neither the page nor the code after it", async () => {
  const page = await openGallery("message-list");
  await page.getByText("Message 29.").waitFor();
  const code = (itemId: string, text: string) =>
    messageItem({ itemId, rich: [textBlock([text], { kind: "Code", language: "js" })] });
  // On one thread with the page it would take half a minute.
  const texts = ["[".repeat(60_000), "const harbour = true;"];
  // The first nine letters serve as item ids, "[[[[[[[[[" and "const har", so the two messages
  // stay distinct.
  for (const text of texts) await page.evaluate((item) => window.list.show(item), code(text.slice(0, 9), text));
  // Waiting for the later block's colours comes first: before that, a count of 0 in the first
  // block would prove nothing.
  await page.locator("[data-code=Keyword]", { hasText: "const" }).waitFor();
  expect(await page.locator("pre").first().locator("[data-code]").count()).toBe(0);
});

test("the engine gets a word of ten thousand letters in pieces: as one it would hold up the page at every new width", async () => {
  const page = await openGallery("message-list");
  await page.getByText("Message 29.").waitFor();
  const word = "w".repeat(10_000);
  const runs = [word, textRun(word, { code: true })];
  await page.evaluate((item) => window.list.show(item), messageItem({ itemId: "long", rich: [textBlock(runs)] }));
  const text = page.locator("p", { hasText: word });
  // Counts the text nodes in the paragraph and in its code element. Were the code element absent,
  // its count would become NaN and fail the comparison.
  const parts = await text.evaluate((line) => [line.childNodes.length, line.querySelector("code")?.childNodes.length]);
  // At 21 nodes, a piece of the code word averages about 476 letters.
  expect(Math.min(...parts.map(Number))).toBeGreaterThan(20);
});

test("a row that can't be drawn takes no other with it, and is tried again with other content", async () => {
  const page = await openGallery("messages");
  await page.getByText("This message could not be shown.").waitFor();
  // Gives the failed row other content, which is what makes it try again.
  await page.getByRole("button", { name: "Mend" }).click();
  await page.getByText("Drawn after all").waitFor();
});
