import { readdirSync, readFileSync } from "node:fs";
import { createRequire } from "node:module";
import { basename, join } from "node:path";
import type { Page } from "playwright-core";
import { expect, it } from "vitest";
import { startGallery } from "../../testing/gallery-page.ts";

const open = startGallery();

const AXE = readFileSync(createRequire(import.meta.url).resolve("axe-core/axe.min.js"), "utf8");
const PAGES = readdirSync(join(import.meta.dirname, "../../testing/gallery/pages"))
  .filter((file) => file.endsWith(".tsx"))
  .map((file) => basename(file, ".tsx"));

interface Finding {
  readonly id: string;
  readonly nodes: readonly { readonly html: string }[];
}

/** What a screen reader would stumble over on the page as it stands. */
async function findingsOn(page: Page): Promise<readonly string[]> {
  await page.evaluate(AXE);
  return page.evaluate(async () => {
    const axe = (window as unknown as { axe: { run(options: unknown): Promise<{ violations: Finding[] }> } }).axe;
    const { violations } = await axe.run({
      runOnly: ["wcag2a", "wcag2aa", "wcag21a", "wcag21aa"],
      rules: {
        // The colours are the design's.
        "color-contrast": { enabled: false },
        // The engine makes a scrolling box without controls a stop of its own.
        "scrollable-region-focusable": { enabled: false },
        // A line that quotes a message is named by what its press does.
        "label-content-name-mismatch": { enabled: false },
      },
    });
    return violations.map(({ id, nodes }) => `${id}: ${nodes.map(({ html }) => html.slice(0, 200)).join("\n")}`);
  });
}

it.each(PAGES)("gives assistive technology sound names and roles on the page %s", async (name) => {
  expect(await findingsOn(await open(name))).toEqual([]);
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
  expect(await findingsOn(page)).toEqual([]);
});
