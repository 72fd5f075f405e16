/*
 * Drives the built page to check where a link in a message leads. Each test starts a timeline
 * holding one message, presses or hovers its links, and then reads the stub bridge, a dialog, a
 * heading or a tooltip to see what came of it. The bridge keeps its record of calls for the whole
 * test, so later counts include the earlier presses.
 */
import { expect, test } from "vitest";
import type { LinkedRoom } from "../../../shared/core-port/rooms.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { textBlock, textRun } from "../../../testing/messages.ts";
import { message } from "../../../testing/records.ts";
import { livelyAccount, people, rooms } from "../../../testing/stories.ts";
import { StubBridge } from "../../../testing/stub-bridge.ts";

const open = builtPages();

const HARBOUR = "https://example.org/harbour";

test("a link in a message opens in the browser, by mouse and by keyboard, and one in a quote does not", async () => {
  const link = textRun("the harbour", { link: HARBOUR });
  // Two runs share one address but differ in style, the third is a mail address, and the quoted
  // line carries the harbour's address again.
  const linked = message(people.priya, "the harbour", {
    rich: [
      textBlock([link, textRun(", boats", { link: HARBOUR, bold: true }), textRun(" mail", { link: "mailto:a@b.c" })]),
    ],
    replyEventId: "$before",
    reply: { kind: "Ready", senderName: "Jonas Weber", firstLine: [textRun("quoted", { link: HARBOUR })] },
  });
  const bridge = new StubBridge();
  const page = await open(livelyAccount().starts("timeline", [{ kind: "Reset", values: [linked] }]), { bridge });
  // Kept to show at the end that no press led the page itself away.
  const address = page.url();
  await page.getByRole("link", { name: "the harbour" }).click();
  await expect.poll(() => bridge.called("openInBrowser")).toEqual([[HARBOUR]]);

  // From here on the bridge reports failure, which the reader has to be told about.
  bridge.answers("openInBrowser", false);
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  await page.keyboard.press("Shift+Tab");
  const focused = page.getByRole("link").and(page.locator(":focus"));
  // Tab is pressed until some link has the focus, as the number of stops before it is not fixed
  // here. Without a focusable link only the test's time limit ends this loop.
  while (!(await focused.isVisible())) await page.keyboard.press("Tab");
  await page.keyboard.press("Enter");
  await page.getByText("The link could not be opened in your browser.").waitFor();
  // The refused attempt counts too: one call by mouse, one by keyboard.
  expect(bridge.called("openInBrowser")).toHaveLength(2);

  // One link in two styles is one stop; other addresses and those in quotes are none.
  await page.keyboard.press("Tab");
  expect(await focused.count()).toBe(0);
  // Four runs carry an address, counting the quoted one, yet only two links may be found.
  expect(await page.getByRole("link").count()).toBe(2);
  expect(page.url()).toBe(address);
});

test("a link to a message opens it there, one to a strange room offers to join that, and a page opens in the browser", async () => {
  const { roomId } = rooms.harvest;
  // `%23` is an escaped `#`, so the second names a room by its alias. The cast tells the compiler
  // that `map` yields exactly three strings.
  const [invitation, strange, nowhere] = ["!party/$invitation", "%23choirs:far.example", "nowhere"].map(
    (end) => `https://matrix.to/#/${end}`,
  ) as [string, string, string];
  // These are the three outcomes: a joined room with a message, an empty answer for a room not
  // joined, and no entry at all for `nowhere`, which makes the lookup undefined.
  const leads: Record<string, LinkedRoom | undefined> = {
    [invitation]: { joined: { roomId, isSpace: false }, message: { roomId, eventId: "$invitation" } },
    [strange]: {},
  };
  const linked = message(people.priya, "", {
    rich: [invitation, strange, nowhere].map((link) => textBlock([textRun(link, { link })])),
  });
  const core = livelyAccount()
    .starts("timeline", [{ kind: "Reset", values: [linked] }])
    .answers("linkedRoom", (address) => leads[address])
    .refuses("checkRoomAddress", "InvalidAddress");
  const bridge = new StubBridge();
  const page = await open(core, { bridge });
  await page.getByRole("link", { name: nowhere }).click();
  await expect.poll(() => bridge.called("openInBrowser")).toEqual([[nowhere]]);

  await page.getByRole("link", { name: strange }).click();
  const dialog = page.getByRole("dialog");
  // The field holds the link as it was written, escapes included.
  expect(await dialog.getByLabel("Address").inputValue()).toBe(strange);
  await page.keyboard.press("Escape");

  await page.getByRole("link", { name: invitation }).click();
  await core.followed("timeline", { roomId }, "$invitation");
  await page.getByRole("heading", { level: 1, name: "harvest-party" }).waitFor();
  // Still the one call for `nowhere`: neither link to a room went out to the browser.
  expect(bridge.called("openInBrowser")).toHaveLength(1);
});

test("a link that names another address than its own tells the real one before it can be pressed", async () => {
  // Both texts lead to the same address; only the first one looks like an address itself.
  const words = (text: string) => textBlock([textRun(text, { link: "https://thief.example/bank.com" })]);
  const sly = message(people.priya, "", { rich: [words("https://bank.com"), words("my bank")] });
  const page = await open(livelyAccount().starts("timeline", [{ kind: "Reset", values: [sly] }]), {
    prepare: (page) => page.clock.install(),
  });
  const [plain, lying] = ["my bank", "https://bank.com"].map((name) => page.getByRole("link", { name }));
  await lying?.waitFor();
  // From here on only the test moves the clock: a busy machine would let the pointer rest long enough for any tooltip.
  await page.clock.pauseAt(Date.now() + 60_000);
  const tooltip = page.getByRole("tooltip", { name: "https://thief.example/bank.com" });
  await plain?.hover();
  // A tooltip that came at once would show within these 100 ms.
  await page.clock.runFor(100);
  expect(await tooltip.count()).toBe(0);
  await lying?.hover();
  // The clock stands still after the second hover, so this tooltip has to come without any delay
  // by timer.
  await tooltip.waitFor();
});
