/*
 * Checks that a cut message grows in place, portion by portion, until nothing is left to show. The
 * message starts with the first of three portions, and the stubbed core answers each press with a
 * longer text. The place of the text is measured around the first press.
 */
import { expect, test } from "vitest";
import { builtPages } from "../../../testing/built-page.ts";
import { textBlock, textRun } from "../../../testing/messages.ts";
import { message } from "../../../testing/records.ts";
import { livelyAccount, people } from "../../../testing/stories.ts";

const open = builtPages();

test("a long message shows more of itself where its reader is", async () => {
  const lines = Array.from({ length: 300 }, (_, index) => `Line ${index}.`);
  const textOf = (portions: number) => lines.slice(0, portions * 100).join("\n");
  const core = livelyAccount()
    .starts("timeline", [{ kind: "Reset", values: [message(people.priya, textOf(1), { isCut: true })] }])
    .answers("longText", (_, __, portions) => ({
      rich: [textBlock([textOf(portions), ...(portions < 3 ? [] : [textRun("the butler", { spoiler: true })])])],
      isCut: portions < 3,
    }));
  const page = await open(core, { height: 500 });
  const more = page.getByRole("button", { name: "Show More" });
  const text = page.locator("[data-block]");
  const top = () => text.evaluate((block) => Math.round(block.getBoundingClientRect().top));
  await more.waitFor();
  const before = await top();
  await more.click();
  await text.filter({ hasText: "Line 199." }).waitFor();
  // Once the list has heard of its new height.
  await page.evaluate(() => new Promise((drawn) => requestAnimationFrame(() => setTimeout(drawn))));
  // The text may grow downwards only; a shift here would move the line being read.
  expect(await top()).toBe(before);
  await more.click();
  await text.filter({ hasText: "Line 299." }).waitFor();
  await more.waitFor({ state: "detached" });
  // The spoiler comes with the third portion alone, so revealing it shows that fetched text can be
  // operated too.
  await page.getByRole("button", { name: "Spoiler" }).click();
  await page.getByText("the butler").waitFor();
});
