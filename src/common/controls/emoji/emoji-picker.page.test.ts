/*
 * Drives the emoji button and its picker in a real browser page, through the gallery's "emoji"
 * page. The tests find elements by role and accessible name, and read the selection through the
 * focused field, since focus stays in the search field while the selection moves. Searches for
 * words such as "slow" and "fail" bring late or failed answers, and the text labelled "Picked"
 * shows what the button passed on.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const openGallery = startGallery();

/**
 * The page holds several such buttons; the index counts them from 0 in document order.
 */
const openButton = (page: Page, index: number) => page.getByRole("button", { name: "Select emoji" }).nth(index);
const picker = (page: Page) => page.getByRole("dialog", { name: "Emoji", exact: true });
const search = (page: Page) => page.getByRole("combobox", { name: "Find the perfect emoji" });

/** The name of the emoji that the focused field tells assistive technology about. */
const litName = (page: Page) =>
  page.evaluate(() => {
    // The field names the selected option by id. An option that isn't drawn has no element, so the
    // result is then undefined.
    const id = document.activeElement?.getAttribute("aria-activedescendant");
    return id ? document.getElementById(id)?.getAttribute("aria-label") : undefined;
  });

// The list is 336 px high at most, so the window of 380 px checks that the picker shrinks to fit.
test.each([700, 380])(
  "the arrow keys move the selection from the search field, and Enter picks, %i px high",
  async (height) => {
    const page = await openGallery("emoji", { height });
    await openButton(page, 0).click();
    await page.getByRole("tab", { name: "Flags" }).waitFor();
    expect(await litName(page)).toBe("beaming face with smiling eyes");

    // Far down: the selected emoji is always drawn and in view.
    for (let press = 0; press < 30; press++) await page.keyboard.press("ArrowDown");
    const lit = page.getByRole("option", { selected: true });
    // The field's reference and the option's own selected state must name the same emoji.
    expect(await litName(page)).toBe(await lit.getAttribute("aria-label"));
    // The tabs stand beside the list, so their box serves as the measure of the list's visible
    // height.
    const [list, box] = [await page.getByRole("tablist").boundingBox(), await lit.boundingBox()];
    expect(box && list && box.y >= list.y && box.y + box.height <= list.y + list.height).toBe(true);
    expect((list?.y ?? 0) + (list?.height ?? 0)).toBeLessThan(height);
    // Three view heights of 336 px hold at most 27 rows, or 243 emoji, which is below 252.
    expect(await page.getByRole("option").count()).toBeLessThan(9 * 28);

    await page.keyboard.type("waffle");
    // Waits for the search's answer; before it, Enter would be tested against the wrong state.
    await page.getByText(":waffle:").waitFor();
    expect(await litName(page)).toBe("waffle");
    await page.keyboard.press("Enter");
    expect(await page.getByLabel("Picked").textContent()).toBe("🧇");
    expect(await picker(page).count()).toBe(0);
    expect(await openButton(page, 0).evaluate((button) => button === document.activeElement)).toBe(true);
  },
);

test("the arrow keys go on in the category that a tab has led to, also out of a search", async () => {
  const page = await openGallery("emoji");
  await openButton(page, 0).click();
  const flags = page.getByRole("tab", { name: "Flags" });
  await flags.waitFor();
  await page.keyboard.type("waffle");
  await page.getByText(":waffle:").waitFor();
  // Leaves the search: the selection has to move to the first flag, not stay on a place among the
  // results.
  await flags.click();
  expect(await litName(page)).toBe("chequered flag");
  await page.keyboard.press("ArrowRight");
  expect(await litName(page)).toBe("triangular flag");
  expect(await flags.getAttribute("aria-selected")).toBe("true");
});

test("the key that opened the picker picks nothing while it is still held", async () => {
  const page = await openGallery("emoji");
  await openButton(page, 0).focus();
  await page.keyboard.down("Enter");
  await page.getByRole("tab", { name: "Flags" }).waitFor();
  // A second press without a release in between is sent as a repeat, as from a key that is held
  // down.
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  expect(await page.getByLabel("Picked").textContent()).toBe("");
  expect(await picker(page).count()).toBe(1);
});

test("typing still searches after the list was scrolled by its bar", async () => {
  const page = await openGallery("emoji");
  await openButton(page, 0).click();
  const list = page.getByRole("listbox", { name: "Emoji" });
  await page.getByRole("tab", { name: "Flags" }).waitFor();
  // Takes the box of the scroll area around the list, since the listbox itself is as high as all
  // its rows. Three pixels in from the right edge lies the bar.
  const { x = 0, y = 0, width = 0 } = (await list.locator("xpath=ancestor::*[@data-bar]").boundingBox()) ?? {};
  await page.mouse.move(x + width - 3, y + 10);
  await page.mouse.down();
  await page.mouse.move(x + width - 3, y + 100, { steps: 5 });
  await page.mouse.up();
  // Rows far from the view are removed from the document, so the disappearance of an early emoji
  // proves that the list has scrolled.
  await page.getByRole("option", { name: "grinning face", exact: true }).waitFor({ state: "detached" });
  await page.keyboard.type("waffle");
  expect(await search(page).inputValue()).toBe("waffle");
});

test("a search says nothing before its answer, a late answer or failure of an older one changes nothing, and a failed one says so", async () => {
  const page = await openGallery("emoji");
  await openButton(page, 0).click();
  await page.clock.install();
  await search(page).fill("slow");
  // No answer is not the same as an empty one, so the message has to wait.
  expect(await page.getByText("No emoji match your search.").count(), "before an answer").toBe(0);
  await search(page).fill("slow fail");
  await search(page).fill("waffle");
  await page.getByRole("option", { name: "waffle" }).waitFor();
  // Moves the page's timers on by a second, so that the older searches end after the newer one has
  // been answered.
  await page.clock.runFor(1000);
  expect(await page.getByText("The emoji could not be searched.").count()).toBe(0);
  expect(await page.getByRole("option").count()).toBe(1);
  await search(page).fill("fail");
  await page.getByText("The emoji could not be searched.").waitFor();
  // A failed search leaves the results of the last good one in place, here the single waffle.
  expect(await page.getByRole("option").count()).toBe(1);

  // Choosing a tab also ends the search, which empties the field.
  await page.getByRole("tab", { name: "Food" }).click();
  expect(await search(page).inputValue()).toBe("");
  await page.getByRole("tab", { name: "Food", selected: true }).waitFor();
});

test("Enter before the answer picks what was typed, not what an earlier letter found", async () => {
  const page = await openGallery("emoji");
  await openButton(page, 0).click();
  await search(page).fill("waffle");
  await page.getByRole("option", { name: "waffle" }).waitFor();
  await page.clock.install();
  await search(page).fill("slow");
  await page.keyboard.press("Enter");
  // The waffle is still drawn at this point, but Enter must not take it: nothing is picked and the
  // picker stays open until the answer comes.
  expect([await page.getByLabel("Picked").textContent(), await picker(page).count()]).toEqual(["", 1]);
  await page.clock.runFor(1000);
  // The 🐶 is what "slow" finds, so the pick belongs to the text as it stood when Enter was
  // pressed.
  await page.getByLabel("Picked").getByText("🐶").waitFor();
  expect(await picker(page).count()).toBe(0);
});

test("keys of a word that an input method still composes neither pick, nor step, nor close anything", async () => {
  const page = await openGallery("emoji");
  await page.getByRole("button", { name: "Open" }).click();
  const dialog = page.getByRole("dialog", { name: "Status" });
  await dialog.getByRole("button", { name: "Select emoji" }).click();
  await page.getByRole("tab", { name: "Flags" }).waitFor();
  const lit = await litName(page);
  for (const key of ["ArrowDown", "Enter", "Escape"]) {
    // The events are dispatched directly, because an ordinary key press wouldn't carry the
    // composing flag. The three keys would otherwise step, pick and close.
    await search(page).dispatchEvent("keydown", { key, isComposing: true });
  }
  expect([await litName(page), await picker(page).count(), await dialog.count()]).toEqual([lit, 1, 1]);
});

test("Escape closes the skin tones, then the picker, and leaves the dialogue under it open", async () => {
  const page = await openGallery("emoji");
  await page.getByRole("button", { name: "Open" }).click();
  await page.getByRole("dialog", { name: "Status" }).getByRole("button", { name: "Select emoji" }).click();
  await page.getByRole("button", { name: "Skin tone" }).click();
  await page.getByRole("group", { name: "Skin tones" }).waitFor();
  await page.keyboard.press("Escape");
  // Each Escape may close only the topmost layer, so the counts are checked after every press.
  expect([await page.getByRole("group", { name: "Skin tones" }).count(), await picker(page).count()]).toEqual([0, 1]);
  await page.keyboard.press("Escape");
  expect([await picker(page).count(), await page.getByRole("dialog", { name: "Status" }).count()]).toEqual([0, 1]);
  await page.keyboard.press("Escape");
  expect(await page.getByRole("dialog").count()).toBe(0);
});

// The three tones take the three outcomes in turn: medium is kept, dark is refused and leaves the
// medium hand in place, and medium-dark is applied although saving it fails.
test("another skin tone is kept and redraws what was searched; one that can't be kept says so", async () => {
  const page = await openGallery("emoji");
  await openButton(page, 0).click();
  await search(page).fill("thumbs up");
  await page.getByRole("option", { name: "thumbs up" }).getByText("👍").waitFor();
  await page.getByRole("button", { name: "Skin tone" }).click();
  await page.getByRole("button", { name: "Medium skin tone", exact: true }).click();
  await page.getByRole("option", { name: "thumbs up" }).getByText("👍🏽").waitFor();
  await page.getByRole("button", { name: "Skin tone" }).click();
  await page.getByRole("button", { name: "Dark skin tone", exact: true }).click();
  await page.getByText("The skin tone could not be changed.").waitFor();
  await page.getByRole("option", { name: "thumbs up" }).getByText("👍🏽").waitFor();
  await page.getByRole("button", { name: "Skin tone" }).click();
  await page.getByRole("button", { name: "Medium-dark skin tone", exact: true }).click();
  await page.getByText("The skin tone could not be saved for the next start.").waitFor();
  await page.getByRole("option", { name: "thumbs up" }).getByText("👍🏾").waitFor();
});

test("the keyboard reaches the skin tones and comes back to the search field", async () => {
  const page = await openGallery("emoji");
  await openButton(page, 0).click();
  await search(page).fill("thumbs up");
  // Tab goes from the field to the skin tone button and Enter opens the tones; three steps down
  // reach the medium one, which the last Enter chooses.
  for (const key of ["Tab", "Enter", "ArrowDown", "ArrowDown", "ArrowDown", "Enter"]) await page.keyboard.press(key);
  await page.getByRole("option", { name: "thumbs up" }).getByText("👍🏽").waitFor();
  // Focus must be back in the field, or the next Enter wouldn't pick the emoji found.
  expect(await search(page).evaluate((field) => field === document.activeElement)).toBe(true);
  await page.keyboard.press("Enter");
  expect(await page.getByLabel("Picked").textContent()).toBe("👍🏽");
});

test("an emoji picked beside a name goes in at the caret, which stays behind it", async () => {
  const page = await openGallery("emoji");
  const name = page.getByRole("textbox", { name: "Name", exact: true });
  await name.focus();
  // Selects the two letters after the "h", which the emoji then replaces.
  await name.evaluate((field: HTMLInputElement) => field.setSelectionRange(1, 3));
  await openButton(page, 4).click();
  await search(page).fill("waffle");
  await page.getByRole("option", { name: "waffle" }).click();
  // Typed without a click into the name, so it also shows that focus and caret have returned
  // there.
  await page.keyboard.type("!");
  expect(await name.inputValue()).toBe("h🧇!bour");
  await openButton(page, 4).click();
  await search(page).fill("slow");
  await page.keyboard.press("Enter");
  // These keys follow Enter while the slow answer may still be due. They have to end up in the
  // name behind the emoji, neither lost nor ahead of it.
  await page.keyboard.type("? ", { delay: 5 });
  await expect.poll(() => name.inputValue()).toBe("h🧇!🐶? bour");
});

test("a pointer that only passes over the button leaves neither its face nor its tooltip there", async () => {
  const page = await openGallery("emoji");
  const button = openButton(page, 0);
  const box = await button.boundingBox();
  await page.clock.install();
  for (let pass = 0; pass < 5; pass++) {
    await page.mouse.move((box?.x ?? 0) + 16, (box?.y ?? 0) + 16);
    // Leaves at once, possibly before the faces have been read; a late answer must not put a face
    // on the button.
    await page.mouse.move(700, 20);
    // Gives a delayed tooltip the time to appear, had leaving not cancelled it.
    await page.clock.runFor(1000);
    await expect
      .poll(async () => [await button.textContent(), await page.getByRole("tooltip").count()])
      .toEqual(["", 0]);
  }
});

test("a button that has shown a face under the pointer keeps its silhouette", async () => {
  const page = await openGallery("emoji");
  const button = openButton(page, 0);
  // Before any face has been shown, the button has its plain glyph.
  expect(await button.locator("svg").count()).toBe(1);
  // Not every face has one.
  await page.evaluate(() => {
    // With 0, the first face that differs from the one before is taken, so each run shows the same
    // one. It has to be set before the pointer enters, as that is when the choice is made.
    Math.random = () => 0;
  });
  await button.hover();
  await button.getByText(/\p{Extended_Pictographic}/u).waitFor();
  await page.mouse.move(700, 20);
  // Once the pointer is gone, the masked silhouette stands where the glyph was.
  await button.locator("[style*=mask-image]").waitFor();
});
