/*
 * Drives the built page in a browser to check what a second start shows before its data has come.
 * In the usual course one page is opened and brought into some state, the view that it sends with
 * keepStandIn is taken, and a second page begins with that view while chosen streams or answers of
 * its scripted core are held back. The tests then compare words by position, name the parts that
 * were kept, or type before the app is ready. The view has to be taken before the second page
 * opens, as its preparation needs it.
 */
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { STAND_IN, type StandIn } from "../../shared/bridge/stand-in.ts";
import { builtPages } from "../../testing/built-page.ts";
import { beginsAsLeft } from "../../testing/left-window.ts";
import { member, message, room, space } from "../../testing/records.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { conversations, gardenTree, livelyAccount, people, rail, rooms, spaces } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";
import { settled } from "../../testing/test-browser.ts";

const openPage = builtPages();
/**
 * The streams for which the second start gets a function that yields undefined, in place of a
 * first value.
 */
const LATE = ["rail", "directMessages", "timeline", "members", "ownProfile", "ownStatus"] as const;
const account = (room = conversations.jonas) => livelyAccount({ shown: { kind: "Home" }, room });

/** The words that the reader sees, each with where it stands. */
const wordsOf = (page: Page): Promise<readonly string[]> =>
  page.evaluate(() => {
    // An entry is the text with its x, y and height, so a word that moved by a pixel counts as
    // another word.
    const seen: string[] = [];
    const texts = document.createTreeWalker(document.body, NodeFilter.SHOW_TEXT);
    while (texts.nextNode()) {
      const range = document.createRange();
      range.selectNode(texts.currentNode);
      const { x, y, width, height } = range.getBoundingClientRect();
      const isDrawn = texts.currentNode.parentElement?.checkVisibility({
        opacityProperty: true,
        visibilityProperty: true,
      });
      // Text whose top edge lies above or below the window is left out, as is text that takes no
      // width or is hidden by style.
      if (isDrawn && width > 0 && y > 0 && y < innerHeight)
        seen.push(`${texts.currentNode.textContent} ${x} ${y} ${height}`);
    }
    return seen;
  });

/** What stands in for a part gives way after a second: on a busy machine the test would come too late. */
const withoutLongWaits = (page: Page): Promise<unknown> =>
  page.addInitScript(() => {
    // The real function is kept aside before it is replaced. A wait of 999 ms still runs, while
    // one of 1000 ms or more is never scheduled and gets 0 for its id.
    const wait = window.setTimeout;
    Object.assign(window, { setTimeout: (run: () => void, ms = 0) => (ms < 1000 ? wait(run, ms) : 0) });
  });

test("a start shows the window as it was left until its parts have come, but no other room's messages", async () => {
  const core = account().answers("keepStandIn", undefined);
  const left = await openPage(core);
  await left.getByRole("textbox", { name: "Message @Jonas Weber" }).waitFor();
  await left.getByRole("region", { name: "Timeline" }).getByRole("listitem").last().waitFor();
  await left.getByText("3 Shared Rooms").waitFor();
  // Somebody is put online before the view is taken, so that the later count of no presence marks
  // says something: there was one to leave out.
  core.feeds("presence", { userId: people.jonas.userId, state: "Online" });
  await left.locator("li [data-presence=Online]").first().waitFor();
  const words = await wordsOf(left);
  // The view is sent only once, so the request is read after the writes are finished.
  core.finishWrites();
  const [view] = await core.asked("keepStandIn");

  // The timer replacement is an init script, so it has to be added before the page loads; this
  // runs as the preparation of the second page.
  const asLeft = async (page: Page) => {
    await withoutLongWaits(page);
    await beginsAsLeft(page, view);
  };
  const slow = account();
  for (const stream of LATE) slow.starts(stream, (() => undefined) as never);
  const next = await openPage(slow, { prepare: asLeft });
  await next.locator(`#${STAND_IN}`).waitFor({ state: "detached" });
  const again = await wordsOf(next);
  // The comparison goes one way: each word of the page that was left must be there again at the
  // same spot, while further words would pass.
  expect(words.filter((word) => !again.includes(word))).toEqual([]);
  expect(await next.locator("li [data-presence]").count(), "who is there, which nobody knows yet").toBe(0);
  const pressed = await next.evaluate(() =>
    [...document.querySelectorAll("nav button")].filter((button) => {
      // A button counts if the topmost element at its centre is the button or lies within it. For
      // a centre outside the window elementFromPoint gives null, which no button contains.
      const { x, y, width, height } = button.getBoundingClientRect();
      return button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    }),
  );
  expect(pressed, "what lies unseen under other entries").toEqual([]);

  // Without its room a timeline has no beginning, and other names.
  const unlisted = account();
  // Only the conversations are held back here, so the messages may come before the room that they
  // belong to is known.
  unlisted.starts("directMessages", (() => undefined) as never);
  const early = await openPage(unlisted, { prepare: asLeft });
  const messagesCome = early.getByRole("region", { name: "Timeline" }).getByRole("listitem").last();
  // Attached is enough: the row has to be in the document, whether or not it can be seen yet.
  await messagesCome.waitFor({ state: "attached" });
  const shown = await wordsOf(early);
  // One line from the timeline's beginning and one message stand for the whole. Both must show at
  // the same place as in the window that was left.
  const inTimeline = words.filter((word) => /^This is the beginning|^And could you/.test(word));
  expect(inTimeline.filter((word) => !shown.includes(word))).toEqual([]);

  const other = account(conversations.priya);
  other.starts("timeline", (() => undefined) as never);
  const elsewhere = await openPage(other, { prepare: asLeft });
  await elsewhere.locator(`#${STAND_IN}`).waitFor({ state: "detached" });
  expect(await elsewhere.getByText("And could you bring the key to the shed?").count()).toBe(0);
});

test("a long rail stands still at a start, at the open place, wherever it was left", async () => {
  // Forty places come before the garden, which makes the open place the last of 41 and puts it far
  // down the rail.
  const many = Array.from({ length: 40 }, (_, index) => space(`Place ${index}`));
  const long = { ...rail, spaces: [...many, spaces.garden] };
  const core = livelyAccount().starts("rail", long).answers("keepStandIn", undefined);
  const left = await openPage(core);
  const open = (page: Page) => page.getByRole("navigation", { name: "Servers" }).locator("[aria-current=page]");
  await open(left).waitFor();
  // Scrolls away from the open place before the view is taken, to show that this position is not
  // carried over.
  await left.getByRole("button", { name: "Direct Messages" }).scrollIntoViewIfNeeded();
  const { view } = await keptBy(left, core);

  const slow = livelyAccount().starts("rail", (() => undefined) as never);
  const next = await openPage(slow, {
    prepare: async (page) => {
      await withoutLongWaits(page);
      await beginsAsLeft(page, view);
    },
  });
  // Entries begin with the text and a space, so the pattern takes only the texts that are exactly
  // P3 or RG, with their positions.
  const onRail = async () => (await wordsOf(next)).filter((word) => /^(P3|RG) /.test(word));
  await next.locator(`#${STAND_IN}`).waitFor({ state: "detached" });
  const before = await onRail();
  // Without this check, two empty lists would also be equal in the last comparison.
  expect(before).toContainEqual(expect.stringMatching(/^RG /));
  // The real rail arrives only now, after the positions have been noted, so any jump that its
  // arrival causes would show up.
  slow.feeds("rail", long);
  await open(next).waitFor();
  expect(await onRail()).toEqual(before);
});

/**
 * The first twenty messages have 5000 words each, and the later ones as many words as their index,
 * 20 to 39. The timeline is thus far longer than the window, while its end is made of short
 * messages.
 */
const messages = Array.from({ length: 40 }, (_, index) =>
  message(people.jonas, "word ".repeat(index < 20 ? 5000 : index)),
);
const members = Array.from({ length: 5000 }, (_, index) => member(`Person ${index}`));
const crowded = (): ScriptedCore =>
  livelyAccount()
    .answers("keepStandIn", undefined)
    .starts("timeline", [{ kind: "Reset", values: messages }])
    .starts("members", { isDirect: false, groups: [{ role: "Member", members }] });

/** What the page keeps of the window, by the names of its parts. It goes on after that, as no page of the app does. */
async function keptBy(
  page: Page,
  core: ScriptedCore,
): Promise<{ readonly view: string; readonly parts: readonly string[] }> {
  // Counts the views sent so far before it sets off the next one. With two already sent it waits
  // for the third, so a second call in the same test cannot be handed an old view.
  const times = core.sent("keepStandIn").length + 1;
  core.finishWrites();
  const [view] = await core.asked("keepStandIn", times);
  // The root is inert once the view is taken, and an inert page takes no clicks or focus. Removing
  // the attribute lets a test go on and take another view.
  await page.locator("#root").evaluate((root) => root.removeAttribute("inert"));
  const { markup } = JSON.parse(view) as StandIn;
  // Parts whose element is closed at once, with nothing in it, do not match. The result therefore
  // names only the parts that were kept with content.
  const parts = [...markup.matchAll(/data-part="(\w+)"[^>]*>(?!<\/)/g)];
  return { view, parts: parts.map(([, name = ""]) => name) };
}

test("a start shows nothing that the reader had only scrolled to, typed or pointed at", async () => {
  const core = crowded();
  const page = await openPage(core);
  await page.getByText("Person 3", { exact: true }).waitFor();
  await page.getByRole("region", { name: "Timeline" }).getByRole("listitem").last().waitFor();
  // All six parts are expected while nothing has been touched, which gives the later, shorter
  // lists something to be measured against. Both sides are sorted, so the order of the markup does
  // not matter.
  const untouched = ["Rail", "List", "UserPanel", "Header", "Messages", "Side"];
  expect((await keptBy(page, core)).parts.toSorted()).toEqual(untouched.toSorted());

  await page.getByText("Person 3", { exact: true }).hover();
  // The wheel acts where the pointer is, so the hover over the member list has to come first. That
  // the person's row leaves the document shows that the list did scroll.
  await page.mouse.wheel(0, 2000);
  await page.getByText("Person 3", { exact: true }).waitFor({ state: "detached" });
  await page.getByRole("textbox", { name: "Search" }).fill("tomatoes");
  await page.getByRole("region", { name: "Timeline" }).getByRole("listitem").last().hover();
  await page.getByRole("toolbar", { name: "Message actions" }).waitFor();
  // The member list was scrolled, the search filled in and a message pointed at; Side, Header and
  // Messages are gone from the view, and the three untouched parts remain.
  expect((await keptBy(page, core)).parts.toSorted()).toEqual(["List", "Rail", "UserPanel"]);

  await page.getByRole("button", { name: /^Explore/ }).click();
  await page.getByText("Explore", { exact: true }).first().waitFor();
  const { view } = await keptBy(page, core);
  expect(view, "the next start opens the last room").not.toContain("Explore");
});

/**
 * The expected parts for two kinds of change: one that costs everything that belongs to the open
 * room, and one that costs the messages alone.
 */
const besideRoom = ["Rail", "List", "UserPanel"];
const besideMessages = [...besideRoom, "Header", "Side"];

// Each row gives the title, the parts that should remain and the step that changes the window
// before the view is taken.
test.each<readonly [string, readonly string[], (page: Page, core: ScriptedCore) => Promise<unknown>]>([
  [
    "a folded category",
    ["Rail", "UserPanel", "Header", "Messages", "Side"],
    (page) => page.getByRole("button", { name: "Growing" }).click(),
  ],
  [
    "new rooms over the open one",
    ["Rail", "UserPanel", "Header", "Messages", "Side"],
    async (page, core) => {
      // Forty rows above the open room push its row below the list's lower edge while the list
      // still stands at its top. That is further down than a start would leave it, so List is
      // missing from the expected parts.
      const rooms = Array.from({ length: 40 }, (_, index) => room(`new-${index}`));
      core.feeds("spaceTree", { ...gardenTree, rooms: [...rooms, ...gardenTree.rooms] });
      await page.getByText("new-1", { exact: true }).waitFor();
    },
  ],
  ["no member list", besideRoom, (page) => page.getByRole("button", { name: /member list/i }).click()],
  [
    "files to send",
    besideMessages,
    (page) =>
      page.locator("input[type=file]").setInputFiles({ name: "a", mimeType: "text/plain", buffer: Buffer.from("a") }),
  ],
  [
    "a notice",
    besideMessages,
    async (page, core) => {
      // The notice takes height from the messages, so they would not stand at a start where they
      // stand now, and Messages drops out.
      core.feeds("account", { kind: "SignedIn", userId: people.mara.userId, sync: "Error" });
      await page.getByText("The sync met an error").waitFor();
    },
  ],
])("of a window left with %s a start shows only what stands where it was", async (_, parts, leave) => {
  const core = crowded();
  const page = await openPage(core);
  await page.getByText("Person 3", { exact: true }).waitFor();
  await page.getByRole("region", { name: "Timeline" }).getByRole("listitem").last().waitFor();
  await leave(page, core);
  // Lets the page finish its response to the change, or the view could still be that of the window
  // before it.
  await settled(page);
  expect((await keptBy(page, core)).parts.toSorted()).toEqual(parts.toSorted());
});

test("a start lights nothing of which a menu was open", async () => {
  const core = crowded();
  const page = await openPage(core);
  await page.getByText("Person 3", { exact: true }).waitFor();
  await page.getByRole("region", { name: "Timeline" }).getByRole("listitem").last().waitFor();
  const litAtStart = async (): Promise<readonly string[]> => {
    const { view } = await keptBy(page, core);
    const prepare = async (next: Page) => {
      await next.route("**/*.js", (route) => route.abort());
      await beginsAsLeft(next, view);
    };
    const next = await openPage(crowded(), { prepare });
    await next.locator(`#${STAND_IN}`).waitFor();
    return next.evaluate(() =>
      [...document.querySelectorAll("nav *")].flatMap((element) => {
        const { backgroundColor } = getComputedStyle(element);
        const { x, y, width } = element.getBoundingClientRect();
        // A fully transparent background reads as rgba(0, 0, 0, 0) and is passed over. What is
        // left is each drawn colour with its position, so a row lit by mistake would add an entry.
        return width > 0 && !backgroundColor.endsWith(" 0)") ? `${backgroundColor} ${x} ${y}` : [];
      }),
    );
  };
  // Taken before any menu is opened, as the measure for both cases below.
  const before = await litAtStart();
  await page.getByRole("button", { name: "Rooftop Garden" }).last().click();
  await page.getByRole("menu").waitFor();
  expect(await litAtStart(), "a space's name").toEqual(before);
  // Closes the first menu, so that the second case is about the room's row alone.
  await page.getByRole("menu").press("Escape");
  await page.getByText("welcome", { exact: true }).first().click({ button: "right" });
  await page.getByRole("menu").waitFor();
  expect(await litAtStart(), "a room's row").toEqual(before);
});

test("a start on another day calls no message one of today, and breaks the lines where they were broken", async () => {
  const core = crowded();
  // The clock is set by the newest message, so it counts as sent today on the first page, whatever
  // the day on which the test runs.
  const sent = messages.at(-1)?.timestampMs ?? 0;
  const at = (time: number) => async (page: Page) => {
    await page.clock.setFixedTime(time);
    // The clock has timers of its own, which run long waits piece by piece.
    await withoutLongWaits(page);
  };
  const left = await openPage(core, { prepare: at(sent) });
  const timeline = left.getByRole("region", { name: "Timeline" });
  await timeline
    .getByText(/^Today at/)
    .last()
    .waitFor();
  // Keeps the message lines and the labels of today, each with its position. Lines broken
  // elsewhere would differ in text position or height.
  const words = (await wordsOf(left)).filter((word) => /^word|^Today/.test(word));
  const { view } = await keptBy(left, core);

  const wordsAt = async (time: number): Promise<readonly string[]> => {
    const slow = crowded();
    // The timeline is held back, so the messages that this page shows do not come from its core.
    slow.starts("timeline", (() => undefined) as never);
    const prepare = async (page: Page) => {
      await at(time)(page);
      await beginsAsLeft(page, view);
    };
    const next = await openPage(slow, { prepare });
    await next.locator(`#${STAND_IN}`).waitFor({ state: "detached" });
    await next.getByText("word word").last().waitFor();
    return (await wordsOf(next)).filter((word) => /^word|^Today/.test(word));
  };
  expect(await wordsAt(sent)).toEqual(words);
  // A day later, 86,400,000 ms on, the message lines must be at the same places, but each entry
  // that begins with Today must be gone.
  expect(await wordsAt(sent + 24 * 3_600_000)).toEqual(words.filter((word) => word.startsWith("word")));
});

test.each([1000, 1280])(
  "what is written before the page's script runs is sent or goes on, at a width of %i",
  async (width) => {
    const core = account().answers("keepStandIn", undefined);
    const left = await openPage(core, { width });
    await left.getByRole("region", { name: "Timeline" }).getByRole("listitem").last().waitFor();
    const { view } = await keptBy(left, core);
    // This function is turned into source text and runs in the page, so it may use nothing from
    // the test around it.
    const write = () => {
      const enter = () =>
        document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", cancelable: true }));
      // Each text is followed by Enter, the empty one too. Only two messages are expected from
      // these three, as Enter in an empty box sends nothing.
      for (const sent of ["good morning", "", "one second"]) {
        document.execCommand("insertText", false, sent);
        enter();
      }
      document.execCommand("insertText", false, "wait");
      document.execCommand("insertLineBreak");
      // Left unsent on purpose: the rest of the sentence is typed once the app has taken over.
      document.execCommand("insertText", false, "on my ");
    };
    const prepare = async (page: Page) => {
      await beginsAsLeft(page, view);
      await page.addInitScript(`document.addEventListener("readystatechange", ${write}, { once: true })`);
    };
    const [slow, bridge] = [account().answers("sendMarkdown", { kind: "Sent" }), new StubBridge()];
    const next = await openPage(slow, { prepare, bridge, width });
    const page = next.locator("#root");
    await page.getByRole("textbox", { name: "Message @Jonas Weber" }).waitFor();
    await next.locator(`#${STAND_IN}`).waitFor({ state: "detached" });
    // Goes on in whichever element has the focus, without a click. If focus or caret were lost in
    // the handover, the third message would not read as one text.
    await next.keyboard.type("way");
    await next.keyboard.press("Enter");
    // Waits for the third message before comparing. Its text joins both halves, "wait", a line
    // break and "on my " from before, and "way" from after.
    await slow.asked("sendMarkdown", 3);
    expect(slow.sent("sendMarkdown").map(([, text]) => text)).toEqual([
      "good morning",
      "one second",
      "wait\non my way",
    ]);

    // Of this room nothing is known yet, least of all that it is called like the other.
    await bridge.tells("onOpenRoom", { roomId: "!new:talvero.test" });
    // The exact name matters: a box that still named the earlier conversation would match a loose
    // search for Message.
    await page.getByRole("textbox", { name: "Message", exact: true }).waitFor();
  },
);

// The columns are the title, what is typed early, the text that the box then shows, the messages
// sent and the last draft kept. A \r stands for Enter. In the third row "seeds" completes the
// draft, Enter sends "a plan:\nbeds\nseeds", and "then " remains as the new draft.
test.each([
  ["leaves it", "", "a plan:\nbeds", [], undefined],
  ["goes on", "seeds", "a plan:\nbeds\nseeds", [], "a plan:\nbeds\nseeds"],
  ["sends it", "seeds\rthen ", "then", ["a plan:\nbeds\nseeds"], "then "],
])(
  "a draft stands in its box from the first frame on, whose writer %s before it has come",
  async (_, typed, text, sent, kept) => {
    const core = account().answers("keepStandIn", undefined);
    const left = await openPage(core);
    await left.getByRole("region", { name: "Timeline" }).getByRole("listitem").last().waitFor();
    await left.getByRole("textbox", { name: "Message @Jonas Weber" }).click();
    for (const line of ["a plan:", "beds"]) {
      await left.keyboard.type(line);
      await left.keyboard.press("Shift+Enter");
    }
    // The draft has to be stored with its last line break before the view is taken, as the words
    // typed later go on from that empty line.
    await vi.waitFor(() => expect(core.sent("keepDraft").at(-1)?.[1]).toBe("a plan:\nbeds\n"));
    const { view } = await keptBy(left, core);
    const write = (letters: string) => {
      // Without a \r the second half is undefined and no Enter is sent. The first row types an
      // empty string, which leaves the draft as it was.
      const [first = "", then] = letters.split("\r");
      document.execCommand("insertText", false, first);
      if (then === undefined) return;
      document.activeElement?.dispatchEvent(new KeyboardEvent("keydown", { key: "Enter", cancelable: true }));
      document.execCommand("insertText", false, then);
    };
    const prepare = async (page: Page) => {
      await beginsAsLeft(page, view);
      const script = `(${write})(${JSON.stringify(typed)})`;
      await page.addInitScript(`document.addEventListener("readystatechange", () => ${script}, { once: true })`);
    };
    const slow = account().answers("sendMarkdown", { kind: "Sent" });
    // Holds back the stored draft, so the box can be checked before the answer has come and again
    // after it.
    const reading = slow.holds("draft");
    const next = await openPage(slow, { prepare });
    const box = next.locator("#root").getByRole("textbox", { name: "Message @Jonas Weber" });
    // Outer blanks are cut and runs of line breaks become one, so that only the words and their
    // lines are compared. "then " is therefore expected as "then".
    const words = async () => (await box.innerText()).trim().replace(/\n+/g, "\n");
    const draft = await reading;
    await expect.poll(words).toBe(text);
    // The old draft arrives after the writer has gone on or sent it. It must neither replace the
    // newer text nor be added to it, which the second look at the box checks.
    draft.answer("a plan:\nbeds\n");
    await settled(next);
    await vi.waitFor(() => expect(slow.sent("keepDraft").at(-1)?.[1]).toBe(kept));
    expect(await words()).toBe(text);
    expect(slow.sent("sendMarkdown").map(([, markdown]) => markdown)).toEqual(sent);
    // Writing that began before the app came is told once as typing; a draft that was merely left
    // there is not told.
    expect(slow.sent("setTyping")).toHaveLength(kept === undefined ? 0 : 1);
  },
);

test("a start shows the window as it was left, and takes words there, until it knows the room to open", async () => {
  const core = account().answers("keepStandIn", undefined);
  const left = await openPage(core);
  await left.getByRole("region", { name: "Timeline" }).getByRole("listitem").last().waitFor();
  const { view } = await keptBy(left, core);
  const slow = account();
  // While this answer is out, the app cannot know which room to open, although its streams are
  // there.
  const asked = slow.holds("rememberedPlaces");
  const prepare = async (page: Page) => {
    await withoutLongWaits(page);
    await beginsAsLeft(page, view);
  };
  const next = await openPage(slow, { prepare });
  const places = await asked;
  // The app's own button in the root shows that its script has run, so what follows is typed while
  // it waits for the places.
  await next.locator("#root").getByRole("button", { name: "Settings" }).waitFor({ state: "attached" });
  await next.mouse.click(600, 300);
  await next.keyboard.type("on my way");
  await next.keyboard.press("Home");
  places.answer({ shown: { kind: "Home" }, homeRoomId: conversations.jonas.roomId, spaceRooms: {} });
  const box = next.locator("#root").getByRole("textbox", { name: "Message @Jonas Weber" });
  await box.getByText("on my way", { exact: true }).waitFor();
  await next.keyboard.type("I'm ");
  await expect.poll(() => box.innerText()).toBe("I'm on my way");
});

// The first value is added to the title, the second tells whether another room opens before the
// word has reached its own.
test.each([
  ["", false],
  [", also once another has opened", true],
])(
  "a word that is being composed as the page comes is finished there, and goes on in its room%s",
  async (_, leaves) => {
    const core = account().answers("keepStandIn", undefined);
    const left = await openPage(core);
    await left.getByRole("region", { name: "Timeline" }).getByRole("listitem").last().waitFor();
    await left.getByRole("textbox", { name: "Message @Jonas Weber" }).click();
    await left.keyboard.type("a plan: ");
    await vi.waitFor(() => expect(core.sent("keepDraft").at(-1)?.[1]).toBe("a plan: "));
    const { view } = await keptBy(left, core);
    const slow = account().answers("draft", "a plan: ");
    const asked = slow.holds("rememberedPlaces");
    const bridge = new StubBridge();
    const next = await openPage(slow, { bridge, prepare: (page) => beginsAsLeft(page, view) });
    const places = await asked;
    // The keyboard calls cannot leave a word half composed, so the composition goes through the
    // browser's DevTools protocol.
    const engine = await next.context().newCDPSession(next);
    const compose = (text: string) =>
      engine.send("Input.imeSetComposition", { text, selectionStart: 2, selectionEnd: 2 });
    // Starts the composition while the room is still unknown. It stays open through the answer
    // below, so the page has to come without breaking it off.
    await compose("にほ");
    places.answer({ shown: { kind: "Home" }, homeRoomId: conversations.jonas.roomId, spaceRooms: {} });
    const box = next.locator("#root").getByRole("textbox", { name: "Message @Jonas Weber" });
    // Waits until the app has asked for the draft of the room, so that the composition goes on
    // with the room known and not before.
    await slow.asked("draft");
    await settled(next);
    await compose("にほん");
    // Commits the word in place of the composed letters.
    await engine.send("Input.insertText", { text: "日本" });
    // As from a notification.
    if (leaves) await bridge.tells("onOpenRoom", { roomId: rooms.harvest.roomId });
    await next.locator(`#${STAND_IN}`).waitFor({ state: "detached" });
    if (leaves) {
      const other = next.locator("#root").getByRole("textbox", { name: `Message #${rooms.harvest.displayName}` });
      await other.waitFor();
      await settled(next);
      // The word belongs to the conversation that it was begun in, and must not turn up in the
      // room opened meanwhile.
      expect(await other.innerText()).not.toContain("日本");
      await bridge.tells("onOpenRoom", { roomId: conversations.jonas.roomId });
    }
    // The box must have the focus by itself, since the next key is typed without a click. The
    // final text is the draft, the composed word and this key, in that order.
    await box.and(next.locator(":focus")).waitFor();
    await next.keyboard.type("!");
    await expect.poll(() => box.innerText()).toBe("a plan: 日本!");
  },
);
