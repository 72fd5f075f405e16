/*
 * Checks in a real page that the bars laid over a message list hide neither the message toolbar,
 * nor the focused row, nor their own words. Each test fills a timeline with enough rows to scroll,
 * moves away from the newest ones, and then measures boxes or asks the browser which element is on
 * top at a point.
 */
import { expect, test } from "vitest";
import { LEAST_SIZE } from "../../../composition/main/window-zoom.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { message, row } from "../../../testing/records.ts";
import { livelyAccount, people } from "../../../testing/stories.ts";

const open = builtPages();

// Each row gives the place in view, the text of the message to point at, and whether all of it or
// just its last line is visible.
test.each([
  ["first", "New 0", "Whole"],
  ["first", "New 0", "LastLine"],
  ["last", "New 4", "Whole"],
])("the bars over a list leave the toolbar free of the %s message in view, %s: %s", async (_, text, shown) => {
  const messages = (name: string) =>
    Array.from({ length: 150 }, (_, index) => message(people.priya, `${name} ${index}`, { canEdit: true }));
  const rows = [...messages("Old"), row("ReadMarker"), ...messages("New")];
  // Unread from the very first row: 300 counts both batches of 150, without the marker between
  // them.
  const unread = { eventId: rows[0]?.eventId as string, timestampMs: Date.now(), count: 300 };
  const core = livelyAccount()
    .starts("timeline", [{ kind: "Reset", values: rows }])
    .starts("roomUnread", { start: unread });
  const page = await open(core, LEAST_SIZE);
  await page.getByRole("region", { name: "New messages" }).waitFor();
  const list = page.locator("[data-bar]", { has: page.getByRole("list", { name: "Messages in seedlings" }) });
  const { x = 0, y = 0 } = (await list.boundingBox()) ?? {};
  // Wheel events go to whatever is under the mouse, so it must be over the list before scrolling.
  await page.mouse.move(x + 100, y + 200);
  await page.mouse.wheel(0, 20);
  await page.getByRole("region", { name: "Older messages" }).waitFor();
  const pointed = page.getByRole("listitem", { name: new RegExp(text) });
  if (shown === "Whole") {
    await pointed.getByText(text, { exact: true }).hover();
  } else {
    const { y: top = 0, height = 0 } = (await pointed.boundingBox()) ?? {};
    // Scrolls until 30 px of the message remain below the list's top. With y = 100, top = 300 and
    // height = 50 the wheel turns by 220, which puts the message at 80 to 130.
    await page.mouse.wheel(0, top + height - y - 30);
    await expect.poll(async () => Math.round((await pointed.boundingBox())?.y ?? 0)).toBe(Math.round(y + 30 - height));
    // Three pixels above the message's lower edge, so the pointer is on its last line.
    await page.mouse.move(x + 100, y + 27);
  }
  const covered = () =>
    page.getByRole("toolbar", { name: "Message actions" }).evaluate(
      (toolbar) =>
        [...toolbar.querySelectorAll("button")].filter((button) => {
          // Tests a point near the button's upper edge, 4 px down. A hit on an icon inside the
          // button counts as the button.
          const { left, top, width } = button.getBoundingClientRect();
          return !button.contains(document.elementFromPoint(left + width / 2, top + 4));
        }).length,
    );
  // The list may still be on its way.
  await expect.poll(covered).toBe(0);
});

test("a message that the arrow keys reach stands free of the bars over the list", async () => {
  const rows = Array.from({ length: 150 }, (_, index) => message(people.priya, `Message ${index}`));
  const unread = { eventId: rows[0]?.eventId as string, timestampMs: Date.now(), count: 300 };
  const core = livelyAccount()
    .starts("timeline", [{ kind: "Reset", values: rows }])
    .starts("roomUnread", { start: unread });
  const page = await open(core, LEAST_SIZE);
  await page.getByText("Message 149", { exact: true }).hover();
  await page.mouse.wheel(0, -8000);
  await page.getByRole("region", { name: "Older messages" }).waitFor();
  await page.getByRole("textbox", { name: "Message #seedlings" }).focus();
  // Steps back from the text box into the list, so that the arrow keys move between messages.
  await page.keyboard.press("Shift+Tab");
  const isFree = () =>
    page.evaluate(() => {
      const row = document.activeElement;
      const { left, top, width, bottom } = row?.getBoundingClientRect() ?? new DOMRect();
      // One pixel inside each edge, because a point on the bottom edge itself already lies outside
      // the row.
      return [top + 1, bottom - 1].every((y) => row?.contains(document.elementFromPoint(left + width / 2, y)));
    });
  for (const arrow of ["ArrowUp", "ArrowDown"]) {
    for (let step = 0; step < 9; step += 1) {
      await page.keyboard.press(arrow);
      // Waits after every key press, so the next one starts from a row that has come free.
      await expect.poll(isFree, { message: `${arrow} ${step}` }).toBe(true);
    }
  }
});

test("the bar to the present says what is shown also beside the member list in a window of usual width", async () => {
  const rows = Array.from({ length: 150 }, (_, index) => message(people.priya, `Message ${index}`));
  const core = livelyAccount().starts("timeline", [{ kind: "Reset", values: rows }]);
  const page = await open(core, { width: 1280, height: 720 });
  await page.getByText("Message 149", { exact: true }).hover();
  await page.mouse.wheel(0, -9000);
  const words = page.getByText("You're Viewing Older Messages");
  await words.waitFor();
  // Text that is cut off would make the scroll width exceed the client width.
  expect(await words.evaluate((span) => span.scrollWidth <= span.clientWidth)).toBe(true);
});
