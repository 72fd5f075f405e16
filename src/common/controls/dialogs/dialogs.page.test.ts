/*
 * Drives the gallery's dialogue page with keys and mouse, then reads which dialogues are in the
 * page, what has the focus and what was answered. Each test opens the page for itself through
 * `open`. A dialogue can share its name with its opener or its confirming button, so several
 * checks look at the list of dialogues and at the focus together. Answers are read as text from
 * the element labelled "Answers", in the order in which they were given.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";
import { focusedName } from "../../../testing/test-browser.ts";

const open = startGallery();

/**
 * A covered dialogue is inert but still in the page, so it is listed too. The order is that of the
 * elements, with the top dialogue last.
 */
const dialogs = (page: Page) =>
  page.evaluate(() => [...document.querySelectorAll('[role="dialog"]')].map((each) => each.getAttribute("aria-label")));
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).click();

it("keeps Tab inside the top dialogue and gives the focus back one by one", async () => {
  const page = await open("dialogs");
  await press(page, "Plain dialogue");
  expect(await focusedName(page)).toBe("Plain dialogue");
  // The overlay itself has the focus and, with a tabindex of -1, is no stop. `keepTabInside`
  // therefore finds index -1, and going backwards from there leads to the last stop.
  await page.keyboard.press("Shift+Tab");
  expect(await focusedName(page)).toBe("Open another");
  await page.keyboard.press("Tab");
  expect(await focusedName(page)).toBe("Close (Escape)");
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("Enter");
  expect(await dialogs(page)).toEqual(["Plain dialogue", "Inner dialogue"]);

  await page.getByRole("combobox", { name: "Size" }).click();
  await page.keyboard.press("Escape");
  expect(await page.getByRole("listbox").count()).toBe(0);
  expect(await dialogs(page), "a list in the dialogue takes Escape first").toHaveLength(2);
  await page.keyboard.down("Escape");
  // A second `down` without an `up` counts as a repeat, which the overlay ignores. Otherwise the
  // dialogue underneath, now on top, would close as well.
  await page.keyboard.down("Escape");
  await page.keyboard.up("Escape");
  expect(await dialogs(page)).toEqual(["Plain dialogue"]);
  expect(await focusedName(page)).toBe("Open another");
  await page.keyboard.press("Escape");
  expect(await dialogs(page)).toEqual([]);
  // The button on the page bears the dialogue's name; the empty list above shows that it is the
  // button that is meant.
  expect(await focusedName(page)).toBe("Plain dialogue");
});

it("gives the focus back to the button whose menu opened the dialogue", async () => {
  const page = await open("dialogs");
  await press(page, "Menu");
  await page.keyboard.press("ArrowDown");
  await page.keyboard.press("Enter");
  expect(await focusedName(page)).toBe("Leave group");
  await page.keyboard.press("Escape");
  // The menu item that was pressed is gone with its menu, so the focus has to go to the button
  // behind it.
  expect(await focusedName(page)).toBe("Menu");
});

it("takes no Enter for an answer that is still held from the press that asked", async () => {
  const page = await open("dialogs");
  await page.getByRole("button", { name: "Leave", exact: true }).focus();
  await page.keyboard.down("Enter");
  expect(await focusedName(page)).toBe("Leave group");
  // The confirming button already has the focus here, so a repeated Enter that counted would
  // answer the question unread.
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  expect(await dialogs(page)).toEqual(["Leave group"]);
  await page.keyboard.press("Enter");
  expect(await page.getByLabel("Answers").textContent()).toBe("Leave group: true");
});

it("asks two questions of one event as two dialogues, the later one on top", async () => {
  const page = await open("dialogs");
  await press(page, "Both at once");
  expect(await dialogs(page)).toEqual(["Leave group", "Pin it. Pin it good."]);
  expect(await focusedName(page)).toBe("Pin it");
  // Only the top dialogue listens to Escape, so this declines the later question and leaves the
  // earlier one waiting.
  await page.keyboard.press("Escape");
  expect(await focusedName(page)).toBe("Leave group");
  await page.keyboard.press("Enter");
  expect(await page.getByLabel("Answers").textContent()).toBe("Pin it. Pin it good.: false, Leave group: true");
  expect(await focusedName(page)).toBe("Both at once");
});

it("closes on the backdrop only when press and release are both there", async () => {
  const page = await open("dialogs");
  await press(page, "Plain dialogue");
  const heading = await page.getByRole("heading", { name: "Plain dialogue" }).boundingBox();
  // The press starts on the heading, inside the card, and ends on the backdrop. This is what
  // happens when text is selected with the mouse and the pointer slips off the card.
  await page.mouse.move((heading?.x ?? 0) + 5, (heading?.y ?? 0) + 5);
  await page.mouse.down();
  await page.mouse.move(20, 600);
  await page.mouse.up();
  // Both halves are on the backdrop this time, but only the primary button counts.
  await page.mouse.click(20, 600, { button: "right" });
  expect(await dialogs(page)).toHaveLength(1);
  await page.mouse.click(20, 600);
  expect(await dialogs(page)).toHaveLength(0);

  await press(page, "Leave");
  await page.mouse.click(20, 600);
  expect(await dialogs(page), "a question waits for its answer").toHaveLength(1);
});

it("keeps a dialogue that is higher than the window off its edges", async () => {
  const page = await open("dialogs", { height: 120 });
  await press(page, "Plain dialogue");
  const overlay = page.getByRole("dialog");
  // The overlay's first child is its drag strip; the card comes after it.
  const card = overlay.locator("> :last-child");
  expect((await card.boundingBox())?.y).toBe(16);
  await overlay.evaluate((element) => element.scrollTo(0, element.scrollHeight));
  const { y = 0, height = 0 } = (await card.boundingBox()) ?? {};
  // Scrolled to its end, the card keeps the same distance below as above: 120 of window height
  // less 16 is 104.
  expect(y + height).toBeCloseTo(104, 0);
});

it("takes no press on its scroll bar for one beside the dialogue", async () => {
  const page = await open("dialogs", { height: 120 });
  await press(page, "Plain dialogue");
  const { width = 0 } = (await page.getByRole("dialog").boundingBox()) ?? {};
  // Three pixels from the right edge is on the scroll bar. The press has the overlay as its
  // target, and only the comparison with `clientWidth`, which leaves the bar out, tells it from
  // the backdrop.
  await page.mouse.click(width - 3, 60);
  expect(await dialogs(page)).toHaveLength(1);
});

it.each([
  ["message", "Delete long message", "Delete"],
  ["name", "Leave long name", "Leave group"],
])("shows a question with its answers in a low window, however long the %s in it is", async (_, opener, answer) => {
  const page = await open("dialogs", { height: 400 });
  await press(page, opener);
  const question = page.getByRole("dialog");
  // Zero means that the overlay has nothing to scroll, so the answers are in view from the start.
  expect(await question.evaluate((overlay) => overlay.scrollHeight - overlay.clientHeight)).toBe(0);
  expect(await focusedName(page)).toBe(answer);
});

it("leads Tab through a text that scrolls, also where it holds nothing to press", async () => {
  const page = await open("dialogs");
  await press(page, "Terms");
  await page.keyboard.press("Tab");
  expect(await focusedName(page)).toBe("Close (Escape)");
  await page.keyboard.press("Tab");
  // The text box is a stop because it overflows and has none inside. It is also the last one, so
  // the next Tab wraps round to the close button.
  expect(await focusedName(page)).toContain("puts out the lamp");
  await page.keyboard.press("Tab");
  expect(await focusedName(page)).toBe("Close (Escape)");
});

it("presses nothing that comes up under a key which is still held", async () => {
  const page = await open("dialogs");
  await press(page, "Plain dialogue");
  await press(page, "Open another");
  const size = page.getByRole("combobox", { name: "Size" });
  await size.press("Enter");
  await page.keyboard.press("Tab");
  await page.keyboard.down("Enter");
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  expect(await page.getByRole("listbox").count()).toBe(0);
  expect(await focusedName(page)).toBe("Size");
});

it("sends a field on Enter, and selects it when there is a problem", async () => {
  const page = await open("dialogs");
  await press(page, "Rename");
  const field = page.getByRole("textbox", { name: "Device name" });
  // The field's text is selected as the dialogue opens, so one Delete empties it.
  await page.keyboard.press("Delete");
  await page.keyboard.press("Enter");
  expect(await page.getByRole("alert").count(), "nothing to save").toBe(0);
  await field.fill("Desk");
  await press(page, "Save");
  expect(await page.getByRole("alert").textContent()).toContain("could not be saved");
  // The click on Save took the focus out of the field, so this selection can only come from the
  // new problem.
  expect(await page.evaluate(() => window.getSelection()?.toString())).toBe("Desk");
  // React passes a submit on through the portal to the form around the opener; an answer here
  // would mean that this form was sent too.
  expect(await page.getByLabel("Answers").textContent(), "the form from which it was opened").toBe("");
});

it("signs out only after asking, and says when that failed", async () => {
  const page = await open("dialogs");
  await press(page, "Sign out");
  // The description is what `aria-describedby` points at, so this waits for the warning to be tied
  // to the dialogue and not merely shown in it.
  await page
    .getByRole("dialog", { name: "Sign out", description: /^Talvero forgets .* not sent yet are lost\.$/ })
    .waitFor();
  await press(page, "Cancel");
  expect(await page.getByRole("alert").count()).toBe(0);
  await press(page, "Sign out");
  // The confirming button has the first focus, so Enter alone agrees.
  await page.keyboard.press("Enter");
  await page.getByText("The sign-out failed. The log holds the details.").waitFor();
});
