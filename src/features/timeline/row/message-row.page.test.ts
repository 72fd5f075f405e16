/*
 * Checks how message rows look and behave in the built page, mostly by measuring boxes in a real
 * browser. Each test starts a timeline with prepared messages, in some cases with other look
 * settings or a given window size, and compares places, widths or opacity. Focus gets into the
 * rows by clicking the message box and going back with Shift+Tab.
 */
import type { Locator } from "playwright-core";
import { expect, test } from "vitest";
import { LEAST_SIZE } from "../../../composition/main/window-zoom.ts";
import { defaultLookSettings } from "../../../shared/look/look-settings.ts";
import { builtPages } from "../../../testing/built-page.ts";
import { textRun } from "../../../testing/messages.ts";
import { message, person, reaction, row } from "../../../testing/records.ts";
import { gardenTree, livelyAccount, people, rooms } from "../../../testing/stories.ts";

const open = builtPages();

/** The box of the words themselves: their block reaches further. */
const wordsOf = (element: Locator) =>
  element.evaluate((node) => {
    // A range around the contents measures the text as it is laid out, where the element's own box
    // would include empty room beside it.
    const words = document.createRange();
    words.selectNodeContents(node);
    return words.getBoundingClientRect();
  });

test("in the compact form long names and the mark of the new messages stand clear of what they lead to", async () => {
  const long = person("Somebody whose name never seems to end, however much of the window it is given to stand in");
  const core = livelyAccount()
    .keeps("lookSettings", { ...defaultLookSettings(), messageDisplay: "Compact", fontSize: 24 })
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
  // The least width together with the font size of 24 leaves the name as little room as this test
  // can give it.
  const page = await open(core, { width: LEAST_SIZE.width });
  const name = await wordsOf(page.getByRole("listitem").getByText(long.displayName));
  const text = await wordsOf(page.getByText("Short words", { exact: true }));
  // One pixel of overlap is allowed: with the name ending at 100, the text may begin at 99.
  expect(text.top).toBeGreaterThanOrEqual(name.bottom - 1);
  // The first time belongs to the row with the long name and has to end left of it.
  expect((await wordsOf(page.getByRole("listitem").locator("time").first())).right).toBeLessThan(name.left);

  const mark = await wordsOf(page.getByText("NEW", { exact: true }));
  const readers = await wordsOf(page.getByRole("group", { name: "Read by" }));
  // The readers belong to the message right below the mark, where the two could collide.
  expect(readers.top).toBeGreaterThanOrEqual(mark.bottom);
});

test.each(["Default", "Compact"] as const)(
  "a message that came in the clear says so to everybody (%s)",
  async (form) => {
    const words = message(people.priya, "I pay for everybody", { isInTheClear: true });
    const core = livelyAccount()
      .keeps("lookSettings", { ...defaultLookSettings(), messageDisplay: form })
      .starts("timeline", [{ kind: "Reset", values: [words, message(people.priya, "I don't")] }]);
    const page = await open(core);
    const mark = page.getByRole("img", { name: "Not encrypted" });
    await mark.hover();
    await page.getByRole("tooltip", { name: "Not encrypted" }).waitFor();
    // The second message has the same sender but no such flag, so a second mark would be wrong.
    expect(await mark.count()).toBe(1);
    // The row's description says it as well, for those who cannot see the mark.
    const described = page.getByRole("listitem", { description: /Not encrypted/ });
    expect(await described.getByText("I pay for everybody").count()).toBe(1);
  },
);

test("a message's words keep their lines when somebody has read it", async () => {
  const core = livelyAccount().starts("timeline", [
    {
      kind: "Reset",
      values: [message(people.priya, "Not read yet"), message(people.priya, "Read", { readBy: [people.jonas] })],
    },
  ]);
  const page = await open(core);
  const widthOf = async (text: string) => (await page.getByText(text, { exact: true }).boundingBox())?.width;
  // Equal widths mean that the readers' faces take no room from the words, which would otherwise
  // wrap earlier.
  expect(await widthOf("Read")).toBe(await widthOf("Not read yet"));
});

test("whoever has read a message beside the faces shown is counted, also where the core names only some", async () => {
  // The core names four readers and counts 2990 more, 2994 in all. The expected "+2991" leaves
  // three who are shown by their faces.
  const readBy = [people.priya, people.jonas, people.lea, people.mara];
  const values = [message(people.priya, "Read by all", { readBy, furtherReaders: 2990 })];
  const page = await open(livelyAccount().starts("timeline", [{ kind: "Reset", values }]));
  await page.getByRole("group", { name: "Read by" }).getByText("+2991", { exact: true }).waitFor();
});

test("in a wide window the lines of a long message stay short enough to read", async () => {
  const long = message(people.priya, "Words that go on. ".repeat(40));
  const page = await open(livelyAccount().starts("timeline", [{ kind: "Reset", values: [long] }]), { width: 2560 });
  // This is the width of the laid out lines, not of the block around them.
  const { width } = await wordsOf(page.getByText(/^Words that go on/));
  // The lower bound shows that the lines do use the room they have; the upper one is the limit
  // itself.
  expect(width).toBeGreaterThan(900);
  expect(width).toBeLessThanOrEqual(960);
});

test("a room's name takes no more than a few lines where its history begins", async () => {
  const endless = { ...rooms.welcome, displayName: "Harbour ".repeat(60).trim() };
  // The account and the space tree both have to hold the room under its long name.
  const core = livelyAccount({ room: endless })
    .starts("spaceTree", { ...gardenTree, rooms: [endless] })
    .starts("timeline", [{ kind: "Reset", values: [row("TimelineStart")] }]);
  const page = await open(core, LEAST_SIZE);
  const welcome = page.getByRole("listitem").filter({ hasText: "Welcome to #Harbour" });
  await expect.poll(async () => (await welcome.boundingBox())?.height).toBeLessThan(300);
});

test("no line stands empty under a message's reactions, however many there are", async () => {
  const emoji = [..."👍😂🎉🔥🌊🐟🦀🍞🧀🍷🌶🍅🥕🥔🌽🥒"];
  // The first message gets all the emoji and each further one gets one fewer, down to a single
  // one, so that lines fill up to many different lengths.
  const messages = emoji.map((_, index) =>
    message(people.priya, `${index}`, { reactions: emoji.slice(index).map((key) => reaction(key, [people.jonas])) }),
  );
  // A chip of words is much wider than one of an emoji and wraps at other widths.
  const words = reaction("I could not have said it any better myself", [people.jonas]);
  messages.push(message(people.priya, "words", { reactions: [words] }));
  const page = await open(livelyAccount().starts("timeline", [{ kind: "Reset", values: messages }]));
  const lists = page.getByRole("list", { name: "Reactions" });
  // `evaluateAll` does not wait for anything, so the lists have to be there before the loop
  // starts.
  await lists.last().waitFor();
  // Whatever is left beside the last chip of a line: between nothing and a chip's width. The last width is a zoomed window.
  const widths = Array.from({ length: 6 }, (_, index) => LEAST_SIZE.width + 10 * index);
  for (const width of [...widths, 640]) {
    await page.setViewportSize({ ...LEAST_SIZE, width });
    // The last two children of a list are its last reaction and the button that adds one.
    const ends = await lists.evaluateAll((all) =>
      all.map(({ children }) => [...children].slice(-2).map((chip) => chip.getBoundingClientRect().top)),
    );
    // Equal tops mean that both stand on one line, so the button never takes a line for itself.
    expect(ends.map(([chip]) => chip)).toEqual(ends.map(([, add]) => add));
    // Without this count the comparison above would also hold for no lists at all.
    expect(ends).toHaveLength(messages.length);
  }
});

test("the keyboard's ring leaves a message's avatar whole", async () => {
  const page = await open(
    livelyAccount().starts("timeline", [{ kind: "Reset", values: [message(people.jonas, "Hi")] }]),
  );
  const row = page.getByRole("listitem", { name: /Hi/ });
  const { x = 0, y = 0 } = (await row.boundingBox()) ?? {};
  // A single pixel, 36 to the right of the row's corner and 3 below it, is enough to notice a ring
  // drawn across the avatar.
  const topOfAvatar = () => page.screenshot({ clip: { x: x + 36, y: y + 3, width: 1, height: 1 } });
  const before = await topOfAvatar();
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  await page.keyboard.press("Shift+Tab");
  // The ring is drawn for `:focus-visible`, so the second picture must wait for it; taken earlier,
  // it would equal the first in any case.
  await row.and(page.locator(":focus-visible")).waitFor();
  expect(await topOfAvatar()).toEqual(before);
});

// In the default form a message that continues a group has no header above its words, which leaves
// the toolbar the least room. In the compact form each message has its words on the line of the
// name.
test.each([
  ["Default", true],
  ["Compact", false],
] as const)("a message's toolbar leaves its words free (%s)", async (messageDisplay, continuesGroup) => {
  const words = "The peppers are sulking, as every year.";
  const core = livelyAccount()
    .keeps("lookSettings", { ...defaultLookSettings(), messageDisplay })
    .starts("timeline", [
      { kind: "Reset", values: [message(people.priya, "Morning!"), message(people.priya, words, { continuesGroup })] },
    ]);
  const page = await open(core);
  await page.getByRole("listitem", { name: words }).hover();
  // Measured by its contents, so empty room around the buttons does not count.
  const toolbar = await wordsOf(page.getByRole("toolbar", { name: "Message actions" }));
  // The letters begin some way under the line's top.
  expect(toolbar.bottom).toBeLessThan((await wordsOf(page.getByText(words))).top + 4);
});

test("a message's toolbar does not lie over the quote that the keyboard is on", async () => {
  const answer = message(people.jonas, "An answer", {
    replyEventId: "$quoted",
    reply: { kind: "Ready", senderName: "Priya", firstLine: [textRun("Words that reach far. ".repeat(9))] },
  });
  const page = await open(livelyAccount().starts("timeline", [{ kind: "Reset", values: [answer] }]));
  const row = page.getByRole("listitem", { name: /An answer/ });
  // The toolbar stays in the document while it is hidden, so its presence tells nothing and the
  // opacity has to be read.
  const opacity = () => row.getByRole("toolbar").evaluate((element) => getComputedStyle(element).opacity);
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  await page.keyboard.press("Shift+Tab");
  // The row itself has the focus now, and one Tab further the toolbar still has to show.
  expect(await opacity()).toBe("1");
  await page.keyboard.press("Tab");
  expect(await opacity()).toBe("1");
  const quote = row.getByRole("button", { name: /^Jump to the message/ }).and(page.locator(":focus"));
  // Goes on until the quote has the focus, however many stops the toolbar has before it.
  while (!(await quote.isVisible())) await page.keyboard.press("Tab");
  expect(await opacity()).toBe("0");
  await row.hover();
  // The pointer brings the toolbar back although the focus has not left the quote.
  expect(await opacity()).toBe("1");
});

test("a quoted message names its sender in half of the line beside a long text", async () => {
  // The repeated text ends in a space, which is trimmed off where the name is looked up.
  const senderName = "Somebody of a name without end ".repeat(9);
  const answer = message(people.mara, "An answer", {
    replyEventId: "$quoted",
    reply: { kind: "Ready", senderName, firstLine: [textRun("Words without end ".repeat(30))] },
  });
  const page = await open(livelyAccount().starts("timeline", [{ kind: "Reset", values: [answer] }]));
  const line = page.getByRole("button", { name: /^Jump to the message/ });
  const [name, whole] = await Promise.all([line.getByText(senderName.trim()).boundingBox(), line.boundingBox()]);
  // With one digit of precision the share may be off by less than 0.05, so 0.46 passes and 0.44
  // does not. A missing box counts as 0 and fails.
  expect((name?.width ?? 0) / (whole?.width ?? 0)).toBeCloseTo(0.5, 1);
});

test.each([
  ["a short text", { firstLine: [textRun("Yes")] }],
  ["a picture without words", { firstLine: [], media: { kind: "Image", filename: "roof.png" } }],
] as const)("a quoted message leaves its sender's name whole beside %s", async (_, quoted) => {
  const answer = message(people.mara, "An answer", {
    replyEventId: "$quoted",
    reply: { kind: "Ready", senderName: "Weather Bot", ...quoted },
  });
  const page = await open(livelyAccount().starts("timeline", [{ kind: "Reset", values: [answer] }]));
  // How much wider the letters are than the box they stand in: 90 pixels of letters in a box of 80
  // give 10, and a name shown whole gives about 0.
  const cut = await page.getByText("Weather Bot", { exact: true }).evaluate((name) => {
    const letters = document.createRange();
    letters.selectNodeContents(name);
    return letters.getBoundingClientRect().width - name.getBoundingClientRect().width;
  });
  // Leaves room for fractions of a pixel in the measuring.
  expect(cut).toBeLessThan(0.01);
});

test("what was said today was said yesterday once midnight has passed, though nothing else happens", async () => {
  // Months count from 0, so this is the fifth of January, two minutes before midnight in local
  // time.
  const evening = new Date(2026, 0, 5, 23, 58).getTime();
  const said = message(people.jonas, "Good night", { timestampMs: evening });
  const core = livelyAccount().starts("timeline", [{ kind: "Reset", values: [said] }]);
  const page = await open(core, { prepare: ({ clock }) => clock.install({ time: evening }) });
  await page.getByText("Today at 23:58").first().waitFor();
  // Ten minutes lead from 23:58 to 00:08 of the next day. Nothing but the clock moves, so the row
  // has to be redrawn by a timer.
  await page.clock.runFor(10 * 60_000);
  await page.getByText("Yesterday at 23:58").first().waitFor();
});
