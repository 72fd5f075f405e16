import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { defaultLookSettings } from "../../../shared/look/look-settings.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { message, person, row } from "../../../testing/records.ts";
import { livelyAccount, people } from "../../../testing/stories.ts";

const open = builtPages();

/** The box of the words themselves: their block reaches further. */
const wordsOf = (element: Locator) =>
  element.evaluate((node) => {
    const words = document.createRange();
    words.selectNodeContents(node);
    return words.getBoundingClientRect();
  });

test("in the compact form long names and the mark of the new messages stand clear of what they lead to", async () => {
  const long = person("Somebody whose name never seems to end, however much of the window it is given to stand in");
  const core = livelyAccount()
    .answers("lookSettings", { ...defaultLookSettings(), messageDisplay: "Compact" })
    .starts("timeline", [
      {
        kind: "Reset",
        values: [
          message(long, "Short words"),
          row("ReadMarker"),
          message(people.priya, "Unread", { readBy: [people.jonas] }),
        ],
      },
    ]);
  const page = await open(core, { width: 940 });
  const name = await wordsOf(page.getByRole("listitem").getByText(long.displayName));
  const text = await wordsOf(page.getByText("Short words", { exact: true }));
  expect(text.top).toBeGreaterThanOrEqual(name.bottom - 1);

  const mark = await wordsOf(page.getByText("NEW", { exact: true }));
  const readers = await wordsOf(page.getByRole("group", { name: "Read by" }));
  expect(readers.top).toBeGreaterThanOrEqual(mark.bottom);
});

test("a message's words keep their lines when somebody has read it", async () => {
  const core = livelyAccount().starts("timeline", [
    {
      kind: "Reset",
      values: [message(people.priya, "Not read yet"), message(people.priya, "Read", { readBy: [people.jonas] })],
    },
  ]);
  const page = await open(core);
  const widthOf = async (text: string) => (await page.getByText(text, { exact: true }).boundingBox())?.width;
  expect(await widthOf("Read")).toBe(await widthOf("Not read yet"));
});
