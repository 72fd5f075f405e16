/*
 * Drives the built page in a browser against a stubbed core and checks the rail from the outside:
 * by roles, labels, pills, focus and scroll position. Each test sets up what the core starts with
 * or answers, acts as a reader would, and then looks either at the page or at the requests that
 * reached the core. Rendering follows the fed records with a delay, so most expectations are
 * polled rather than read once.
 */
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import { builtPages } from "../../testing/built-page.ts";
import { messageLine } from "../../testing/records.ts";
import { conversations, livelyAccount, people, rail, rooms, spaces } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";

const openPage = builtPages();

const entries = (page: Page) => page.getByRole("navigation", { name: "Servers" });
/**
 * The exact match keeps a name from also finding a longer one that contains it, as "Space 3" would
 * find "Space 30".
 */
const entry = (page: Page, name: string) => entries(page).getByRole("button", { name, exact: true });
/** What stands on the rail: each entry's name, its pill and its badge. */
const shown = (page: Page) =>
  entries(page)
    .getByRole("listitem")
    .evaluateAll((items) =>
      items.map((item) => {
        const name = item.querySelector("button")?.getAttribute("aria-label");
        const pill = item.querySelector("[data-pill]")?.getAttribute("data-pill");
        // The last child counts as a badge only if it is a span. Otherwise the value is false or
        // undefined and the filter drops it, so an entry without a badge reads "Rooms Unread" and
        // one with a badge "Jonas Weber Unread 2".
        return [name, pill, item.lastElementChild?.matches("span") && item.lastElementChild.textContent]
          .filter(Boolean)
          .join(" ");
      }),
    );

test("the rail shows where the reader is and what waits, and takes them there", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  await entry(page, "Rooftop Garden").waitFor();
  const around = [
    "Jonas Weber Unread 2",
    "Rooms Unread",
    "Rooftop Garden Selected 2",
    "Night Radio Unread",
    "Slow Readers None",
    "Join or create a space None",
    "Explore Discoverable Servers None",
  ];
  await vi.waitFor(async () => expect(await shown(page)).toEqual(["Direct Messages None", ...around]));

  await entry(page, "Jonas Weber").click();
  // A conversation belongs to Home, so choosing it on the rail stores Home as the place together
  // with the room.
  expect(await core.asked("rememberRoom")).toEqual([{ kind: "Home" }, conversations.jonas.roomId]);
  await vi.waitFor(async () =>
    expect((await shown(page)).slice(0, 2)).toEqual(["Direct Messages Selected", "Jonas Weber Unread 2"]),
  );
  // Both entries have to go with this one record: the conversation because the list is empty, the
  // rooms because a count of 0 gives them no entry.
  core.feeds("rail", { ...rail, directMessages: [], rooms: { ...rail.rooms, roomCount: 0 } });
  await entry(page, "Jonas Weber").waitFor({ state: "detached" });
  expect(await entry(page, "Rooms").count()).toBe(0);
  // The stop was on the conversation that left.
  expect(await entry(page, "Direct Messages").getAttribute("tabindex")).toBe("0");
});

test("whoever is invited sees so wherever they are, and is led to where they can answer", async () => {
  const invited = [conversations.priya, conversations.lea].map((room) => ({ ...room, inviter: room.displayName }));
  // The sixty conversations differ only in their room id and share one name, which is why the
  // button is looked up with first(). They make the Home list long, so that End and Enter open one
  // far down.
  const many = Array.from({ length: 60 }, (_, index) => ({ ...conversations.jonas, roomId: `!talk${index}:test` }));
  const core = livelyAccount().starts("directMessages", [{ kind: "Reset", values: many }]);
  const page = await openPage(core);
  await entry(page, "Direct Messages").click();
  const talks = page.getByRole("navigation", { name: "Home" });
  await talks.getByRole("button", { name: "Jonas Weber" }).first().focus();
  await page.keyboard.press("End");
  await page.keyboard.press("Enter");
  // The reader moves on to a space first, so that the invitations arrive while Home is not shown.
  await entry(page, "Rooftop Garden").click();
  core.feeds("invitations", [{ kind: "Reset", values: invited }]);
  await vi.waitFor(async () =>
    expect((await shown(page)).slice(0, 2)).toEqual(["Direct Messages None", "Invitations Unread 2"]),
  );
  await entry(page, "Invitations").click();
  const home = page.getByRole("navigation", { name: "Home" });
  const inviter = home.getByRole("list", { name: "Invitations" }).getByText("Priya Nair").first();
  // Being in the document is not enough: with the list still scrolled to the open conversation,
  // the invitation would lie above the window with a negative y. A missing box gives undefined,
  // which fails the expectation and is polled again.
  await vi.waitFor(async () => expect((await inviter.boundingBox())?.y).toBeGreaterThan(60));
  core.feeds("invitations", [{ kind: "Reset", values: [] }]);
  await entry(page, "Invitations").waitFor({ state: "detached" });
});

test("the rail goes to the place that is open, however far down it stands", async () => {
  const many = Array.from({ length: 40 }, (_, index) => ({
    ...spaces.garden,
    spaceId: `!space${index}:test`,
    displayName: `Space ${index}`,
  }));
  const core = livelyAccount().starts("rail", { ...rail, spaces: [...many, spaces.garden] });
  const bridge = new StubBridge();
  const page = await openPage(core, { bridge });
  const isInView = (name: string) =>
    entry(page, name).evaluate((one) => {
      const { x, y, width, height } = one.getBoundingClientRect();
      // An entry that is scrolled away still has a box, so its middle is probed instead: a box at
      // y 100 with height 48 is probed at y 124. Outside the window elementFromPoint gives null,
      // and contains(null) is false.
      return one.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
  await entry(page, "Rooftop Garden").waitFor();
  await expect.poll(() => isInView("Rooftop Garden")).toBe(true);
  // A notification leads to another room of the same place, which the reader has scrolled away.
  await entry(page, "Direct Messages").scrollIntoViewIfNeeded();
  expect(await isInView("Rooftop Garden")).toBe(false);
  // The garden is already the shown place, so no pill changes here. The rail has to scroll all the
  // same.
  await bridge.tells("onOpenRoom", { roomId: rooms.harvest.roomId });
  await expect.poll(() => isInView("Rooftop Garden")).toBe(true);

  // Another one comes under the pointer, which has moved to none.
  await entry(page, "Space 5").hover();
  // Focusing the garden scrolls the rail under a resting pointer, so a different entry comes to
  // lie beneath it without any movement of the mouse.
  await entry(page, "Rooftop Garden").focus();
  await expect.poll(() => isInView("Rooftop Garden")).toBe(true);
  await page.keyboard.press("Home");
  await expect.poll(() => isInView("Direct Messages")).toBe(true);
  const tips = () => page.getByRole("tooltip").allTextContents();
  await expect.poll(tips).toEqual(["Direct Messages"]);
  // The poll above ends at its first match. Waiting and reading again catches a second tooltip
  // that would open late for the entry under the pointer.
  await page.waitForTimeout(600);
  expect(await tips()).toEqual(["Direct Messages"]);
});

test("where an answer in a thread is what waits, the rail and the inbox lead to the thread", async () => {
  // The rail and the inbox get different thread roots for the same room, so each followed timeline
  // shows which of the two led there.
  const waits = (threadRootId: string) => ({
    room: conversations.jonas,
    latest: messageLine(people.jonas, "Me too", { threadRootId }),
  });
  const core = livelyAccount()
    .starts("rail", { ...rail, directMessages: [waits("$one")] })
    .starts("inboxUnread", [{ kind: "Reset", values: [waits("$two")] }]);
  const page = await openPage(core);
  const { roomId } = conversations.jonas;
  await entry(page, "Jonas Weber").click();
  await core.followed("timeline", { roomId, threadRootId: "$one" });
  await page.getByRole("button", { name: "Inbox" }).click();
  await page.getByRole("dialog", { name: "Inbox" }).getByRole("button", { name: "Jonas Weber" }).click();
  await core.followed("timeline", { roomId, threadRootId: "$two" });
});

test("a space is read ahead of the press that opens it, but not when the arrow keys only pass it", async () => {
  const core = livelyAccount();
  const page = await openPage(core);
  // With Rooms open, no space is the shown place, so any space tree followed later comes from
  // reading ahead.
  await entry(page, "Rooms").click();
  const followed = () => core.follows("spaceTree").map(([spaceId]) => spaceId);
  await vi.waitFor(() => expect(followed()).toEqual([]));
  await entry(page, "Rooms").focus();
  // From Rooms the three presses pass Rooftop Garden and Night Radio and end on Slow Readers.
  // Focus set by the keyboard matches :focus-visible, for which the rail does not read ahead.
  for (let press = 0; press < 3; press += 1) await page.keyboard.press("ArrowDown");
  await entry(page, "Slow Readers").and(page.locator(":focus")).waitFor();
  expect(followed()).toEqual([]);
  await entry(page, "Night Radio").hover();
  // The button is pressed but not released, so there is no click yet and the request can only come
  // from the focus.
  await page.mouse.down();
  await core.followed("spaceTree", spaces.radio.spaceId);
});

test("leaving a space leads Home only from that space, and a refusal is told", async () => {
  const core = livelyAccount().answers("leaveSpace", undefined);
  const page = await openPage(core);
  const leave = async (name: string): Promise<void> => {
    await entry(page, name).click({ button: "right" });
    await page.getByRole("menuitem", { name: "Leave Space" }).click();
    await page.getByRole("dialog").getByRole("button", { name: "Leave Space" }).click();
  };
  await leave("Night Radio");
  expect(await core.asked("leaveSpace")).toEqual([spaces.radio.spaceId]);
  core.refuses("leaveSpace", "Forbidden", "you are its last admin");
  await leave("Rooftop Garden");
  await page.getByText("Rooftop Garden could not be left: you are its last admin.").waitFor();
  // Covers both attempts so far: Night Radio was left but was not the open space, and the garden
  // was open but the core refused.
  expect(core.sent("rememberPlace")).toEqual([]);
  core.answers("leaveSpace", undefined);
  await leave("Rooftop Garden");
  expect(await core.asked("rememberPlace")).toEqual([{ kind: "Home" }]);
});

test("the glyph of the place that is shown can be seen under the system's forced colours too", async () => {
  const core = livelyAccount({ shown: { kind: "Rooms" } }).answers("settingFlag", (flag) => flag === "SyncContrast");
  const page = await openPage(core, { dark: false });
  await page.emulateMedia({ forcedColors: "active" });
  const tile = entry(page, "Rooms").locator("span").first();
  // The colours are read only once the entry is marked as the current page, since the selected
  // look is the one under test.
  await vi.waitFor(async () => expect(await entry(page, "Rooms").getAttribute("aria-current")).toBe("page"));
  const [glyph, ground] = await tile.evaluate((one) => {
    const { color, backgroundColor } = getComputedStyle(one);
    return [color, backgroundColor];
  });
  // Only equality is ruled out, which would make the glyph vanish into its tile. This does not
  // measure how strong the contrast is.
  expect(glyph).not.toBe(ground);
});
