/*
 * Runs an accessibility check over the whole document of every gallery page and expects no
 * findings, first with each page as it opens, then on some of them after a click on a button or
 * combobox.
 */
import { readdirSync } from "node:fs";
import { basename, join } from "node:path";
import { expect, it } from "vitest";
import { findingsOn } from "../../testing/accessibility.ts";
import { startGallery } from "../../testing/gallery-page.ts";

const open = startGallery();

/**
 * Read from the folder, so a new page is checked without being listed: `menus.tsx` gives `menus`.
 */
const PAGES = readdirSync(join(import.meta.dirname, "../../testing/gallery/pages"))
  .filter((file) => file.endsWith(".tsx"))
  .map((file) => basename(file, ".tsx"));

it.each(PAGES)("gives assistive technology sound names and roles on the page %s", async (name) => {
  expect(await findingsOn((await open(name)).locator("html"))).toEqual([]);
});

it.each([
  ["menus", "button", "Message menu"],
  ["menus", "button", "Notification Settings"],
  ["dialogs", "button", "Pin"],
  ["dialogs", "button", "Rename"],
  ["fields", "combobox", "Kinds"],
] as const)("and so it does with a card open: %s, %s %s", async (name, role, opener) => {
  const page = await open(name);
  await page.getByRole(role, { name: opener, exact: true }).click();
  expect(await findingsOn(page.locator("html"))).toEqual([]);
});
