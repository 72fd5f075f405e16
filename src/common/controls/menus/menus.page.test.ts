/*
 * Runs the gallery's menus in a real browser and checks how highlight, focus, submenus and closing
 * answer to keys and pointer. Each test opens the page anew, opens a menu by its button or row,
 * and finds items by role and accessible name. Results are read back mainly from the number of
 * menus in the document, the item that the focused menu names, and the notes in which the page
 * writes what has run. The steps of a test build on each other, so their order matters.
 */
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { startGallery } from "../../../testing/gallery-page.ts";

const open = startGallery();

/** The item that the focused menu names to assistive technology. */
const active = (page: Page) =>
  page.evaluate(() => {
    // The focus stays on the menu itself, so the highlighted item is found through the id that the
    // menu refers to. Without a highlight there is no id, and the answer is undefined.
    const id = document.activeElement?.getAttribute("aria-activedescendant");
    return id ? document.getElementById(id)?.getAttribute("aria-label") : undefined;
  });
const notes = (page: Page) => page.getByLabel("Notes").textContent();
const press = async (page: Page, ...keys: readonly string[]) => {
  // One key at a time, so that each meets the menu as the key before has left it.
  for (const key of keys) await page.keyboard.press(key);
};

it("moves a highlight by keys while the menu holds the focus, through a submenu and back", async () => {
  const page = await open("menus");
  await page.getByRole("button", { name: "Message menu" }).click();
  expect(await active(page)).toBeUndefined();
  await press(page, "ArrowUp", "ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown", "ArrowDown");
  expect(await active(page), "the disabled item is passed over").toBe("Mute");
  // A submenu opens without a highlight: the first ArrowDown lands on the 15 minutes, the second
  // on the hour.
  await press(page, "ArrowRight", "ArrowDown", "ArrowDown");
  expect(await active(page)).toBe("For 1 Hour");
  // Escape closes the submenu alone. The menu below has kept its own highlight, so Mute is named
  // again.
  await press(page, "Escape");
  expect(await page.getByRole("menu").count()).toBe(1);
  expect(await active(page)).toBe("Mute");
  // Shift is passed on to the item's action, and running an item of the submenu closes both
  // levels.
  await press(page, "ArrowRight", "ArrowDown", "Shift+Enter");
  expect(await notes(page)).toBe("15 with shift");
  expect(await page.getByRole("menu").count()).toBe(0);
  expect(await page.evaluate(() => document.activeElement?.textContent)).toBe("Message menu");
});

it("runs an item's trailing button in place of the item, and opens a submenu under the pointer", async () => {
  const page = await open("menus");
  const opener = page.getByRole("button", { name: "Message menu" });
  await opener.click();
  await page.getByRole("menuitem", { name: "Mute" }).hover();
  await page.getByRole("menuitem", { name: "For 1 Hour" }).waitFor();
  // Moving on to an item without a submenu closes the one that stands open, even if that item is
  // disabled.
  await page.getByRole("menuitem", { name: "Edit Message" }).hover();
  expect(await page.getByRole("menu").count()).toBe(1);
  // Force skips Playwright's wait for the item to become enabled, so the click really reaches it.
  await page.getByRole("menuitem", { name: "Edit Message" }).click({ force: true });
  expect(await page.getByRole("menu").count(), "a disabled item does nothing").toBe(1);
  await page.getByRole("button", { name: "Clear Status" }).click();
  expect(await notes(page)).toBe("clear");
  expect(await page.getByRole("menu").count()).toBe(0);
  await opener.click();
  await opener.click();
  expect(await page.getByRole("menu").count(), "the opener's own press closes it").toBe(0);
});

it("leaves the keys to an open submenu when the pointer presses beside the items", async () => {
  const page = await open("menus");
  await page.getByRole("button", { name: "Message menu" }).click();
  await page.getByRole("menuitem", { name: "Mute" }).hover();
  await page.getByRole("menuitem", { name: "For 1 Hour" }).waitFor();
  // This press lands in the outer menu but on no item. It must take neither the focus nor the keys
  // from the submenu.
  await page.getByText("Status", { exact: true }).click();
  await press(page, "ArrowDown");
  expect(await active(page)).toBe("For 15 Minutes");
  await press(page, "Escape");
  expect(await page.getByRole("menu").count()).toBe(1);
});

it("shows in an open submenu what its owner learns meanwhile", async () => {
  const page = await open("menus");
  await page.getByRole("button", { name: "Message menu" }).click();
  await page.getByRole("menuitem", { name: "Mute" }).hover();
  // The submenu's entries are looked up in the owner's current ones at each drawing, so a text
  // that arrives late still shows up here.
  await page.getByRole("menuitem", { name: "For 1 Hour" }).getByText("Until 15:05").waitFor();
  const { width = 0 } = (await page.getByRole("menu").last().boundingBox()) ?? {};
  expect(width, "with a name as long as a sentence in it").toBeLessThanOrEqual(320);
});

it("keeps the highlight of the arrow keys when the menu scrolls under a resting pointer", async () => {
  // A window this low makes the menu scroll, which the test depends on.
  const page = await open("menus", { height: 260 });
  await page.getByRole("button", { name: "Message menu" }).click();
  await page.getByRole("menuitem", { name: "Edit Message" }).hover();
  await press(page, "ArrowUp");
  // Makes sure that the menu has scrolled at all; otherwise the check below would prove nothing.
  expect(await page.getByRole("menu").evaluate((menu) => menu.scrollTop)).toBeGreaterThan(0);
  // The engine tells what has come under the pointer a few frames after the scroll.
  await page.waitForTimeout(300);
  expect(await active(page)).toBe("Delete Message");
});

it("opens a right-click menu at the pointer, and by key at the corner of what has the focus", async () => {
  const page = await open("menus");
  const row = page.getByRole("button", { name: "Right-click here" });
  await row.click({ button: "right", position: { x: 30, y: 10 } });
  await press(page, "Escape");
  await row.focus();
  await press(page, "Shift+F10");
  // Both openings are noted in order: first the right-click, then the key, which counts from the
  // corner.
  expect(await notes(page)).toBe("at 31, at 0");
  expect(await page.getByRole("menu").count()).toBe(1);
});

it("hangs a header button's card from the bar, turned by press and shortcut", async () => {
  const page = await open("menus");
  const bell = page.getByRole("button", { name: "Notification Settings" });
  await bell.click();
  const [menu, button] = [await page.getByRole("menu").boundingBox(), await bell.boundingBox()];
  expect(menu?.y).toBe(47);
  // Compares right edges, each as x plus width: the card ends where its button ends.
  expect((menu?.x ?? 0) + (menu?.width ?? 0)).toBe((button?.x ?? 0) + (button?.width ?? 0));
  await press(page, "Alt+b");
  expect(await bell.getAttribute("aria-expanded")).toBe("false");

  // An inert bar stands for one that a dialogue covers: the shortcut that has just closed the card
  // must not open it again.
  await page.getByRole("banner").evaluate((bar) => bar.setAttribute("inert", ""));
  await press(page, "Alt+b");
  expect(await page.getByRole("menu").count(), "while a dialogue covers the bar").toBe(0);
});
