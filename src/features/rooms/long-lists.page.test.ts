/*
 * Checks in a browser page that long lists stay cheap to draw and can still be reached from end to
 * end. Each test feeds an account with hundreds of rooms into a built page and looks at the
 * outcome: which rows were drawn, which has the focus, what lies at a point on the screen. The
 * first test follows redraws after single changes; the other two check that few rows are in the
 * page while the keyboard reaches the rest. The records at the top are shared, so the tests copy
 * them and do not change them.
 */
import type { Page } from "playwright-core";
import { expect, test, vi } from "vitest";
import type { Rail, SpaceTree } from "../../shared/core-port/rooms.ts";
import { builtPages } from "../../testing/built-page.ts";
import { drawnSince, notesDrawings, subjectsOf } from "../../testing/drawings.ts";
import { person, room, space } from "../../testing/records.ts";
import { livelyAccount } from "../../testing/stories.ts";
import { focusedName } from "../../testing/test-browser.ts";

const openPage = builtPages();

const names = (word: string, count: number) => Array.from({ length: count }, (_, index) => `${word}-${index}`);
const spaces = names("space", 200).map((name) => space(name));
const rooms = names("room", 1000).map((name) => room(name));
/**
 * The default only satisfies the type, as the list holds 200 spaces: home is space-0, and in the
 * same way open is room-7.
 */
const [home = space("home")] = spaces;
const open = rooms[7] ?? room("open");
const tree: SpaceTree = {
  space: home,
  rooms: rooms.slice(0, 500),
  joinable: [],
  categories: [{ spaceId: "!category", displayName: "Category", rooms: rooms.slice(500), joinable: [] }],
  editable: [],
};
const rail: Rail = { spaces, directMessages: [], rooms: { roomCount: 0, hasUnread: false, unreadMentions: 0 } };

/** Which rooms' rows and which of the rail's entries were drawn since the last look. */
async function drawn(page: Page) {
  const drawings = await drawnSince(page);
  return { rows: subjectsOf(drawings, "room", "tabStop"), entries: subjectsOf(drawings, "pill", "label") };
}

test("in long lists a change draws only what shows it, and only the open room's rights are read", async () => {
  const shown = { kind: "Space", spaceId: home.spaceId } as const;
  const core = livelyAccount({ shown, room: open }).starts("rail", rail).starts("spaceTree", tree);
  const page = await openPage(core, { prepare: notesDrawings });
  const row = (name: string) => page.locator(`button[aria-label="${name}"]`);
  await row("room-9").waitFor();
  // Polls until a look finds nothing new, so that the drawings of the first load are used up and
  // cannot be mistaken for those of the changes below.
  await vi.waitFor(async () => expect(await drawn(page)).toEqual({ rows: [], entries: [] }));
  // A set, because it counts which ids were asked about and not how often.
  const asked = new Set(core.sent("roomCapabilities").map(([roomId]) => roomId));
  expect(asked).toEqual(new Set([home.spaceId, open.roomId]));

  const unread = rooms.slice(0, 500).with(3, room("room-3", { isUnread: true }));
  // The clone makes each room a new object although only room-3 differs. Rows that compared by
  // identity alone would be drawn again, and the check below would fail.
  core.feeds("spaceTree", structuredClone({ ...tree, rooms: unread }));
  await page.locator('button[aria-label="room-3"][aria-description="Unread"]').waitFor();
  expect(await drawn(page)).toEqual({ rows: ["room-3"], entries: [] });

  core.feeds("presence", { userId: person("Somebody else").userId, state: "Online" });
  expect((await drawn(page)).rows).toEqual([]);

  core.feeds("rail", structuredClone({ ...rail, spaces: spaces.with(5, space("space-5", { unreadMentions: 4 })) }));
  await page.locator('button[aria-label="space-5"][aria-description="4 mentions"]').waitFor({ state: "attached" });
  expect(await drawn(page)).toEqual({ rows: [], entries: ["space-5"] });

  // A dispatched event does not move the pointer, so no hover adds drawings of its own.
  await row("room-9").dispatchEvent("click");
  await vi.waitFor(async () => expect(await row("room-9").getAttribute("aria-current")).toBe("page"));
  // One row loses the mark of the open room and the other gains it; the set allows either to be
  // drawn more than once.
  expect(new Set((await drawn(page)).rows)).toEqual(new Set(["room-7", "room-9"]));
});

test("of a thousand rooms those near the view are drawn, and scrolling and the keyboard reach them all", async () => {
  // Bridged rooms are drawn as conversations, whose rows are higher.
  const mixed = rooms.map((each, index) => ({ ...each, isBridged: index % 7 === 0 && index < 400 }));
  // Of the 600 rows above this one 58 are bridged (0, 7 and so on up to 399), so finding its
  // position means reckoning with both heights.
  const opened = mixed[600] ?? open;
  const core = livelyAccount({ shown: { kind: "Rooms" }, room: opened })
    .keeps("roomsPlacement", "Server")
    .starts("roomsByName", [{ kind: "Reset", values: mixed }]);
  const page = await openPage(core);
  const list = page.getByRole("list", { name: "Rooms" });
  const row = (name: string) => list.getByRole("button", { name, exact: true });
  // A row can be in the page and still be scrolled away or covered, so this asks the browser what
  // lies just inside the row's top edge.
  const isInView = (name: string) =>
    row(name).evaluate((each) => document.elementsFromPoint(160, each.getBoundingClientRect().y + 9).includes(each));
  await vi.waitFor(async () => expect(await isInView("room-600")).toBe(true));
  expect(await list.getByRole("listitem").count()).toBeLessThan(70);

  await row("room-600").focus();
  for (const [key, name] of [
    ["ArrowUp", "room-599"],
    ["End", "room-999"],
    ["ArrowUp", "room-998"],
    ["Home", "room-0"],
  ] as const) {
    // End goes from room-599 to room-999, far outside the rows drawn so far, so the list has to
    // draw that row before it can take the focus.
    await page.keyboard.press(key);
    expect(await focusedName(page)).toBe(name);
    expect(await isInView(name)).toBe(true);
  }
  const height = () => list.evaluate((each) => each.getBoundingClientRect().height);
  const whole = await height();
  const scroller = page.locator("[data-bar]", { has: list });
  /** The row at the middle of the list's view, or just below where two of them meet there. */
  const inMiddle = () =>
    page.evaluate(() => [398, 402].map((y) => document.elementFromPoint(160, y)?.closest("li button")?.ariaLabel));
  for (let top = 0; top < whole; top += 5000) {
    await scroller.evaluate((area, to) => area.scrollTo(0, to), top);
    await vi.waitFor(async () => expect((await inMiddle()).join()).toContain("room-"));
    // The height must not shift as rows come and go: the space kept for undrawn rows has to match
    // what they take up once drawn.
    expect(await height()).toBe(whole);
  }
});

test("of the channels that can be joined those near the view are drawn, and the keyboard reaches them all", async () => {
  const joinable = names("open", 400).map((name) => ({ roomId: `!${name}`, displayName: name, via: ["x"] }));
  // One joined room stands before 400 that can be joined. Home ends on room-7 below, so both kinds
  // share one keyboard order.
  const unjoined = { ...tree, rooms: [open], joinable, categories: [] };
  const shown = { kind: "Space", spaceId: home.spaceId } as const;
  const page = await openPage(livelyAccount({ shown, room: open }).starts("rail", rail).starts("spaceTree", unjoined));
  const list = page.getByRole("list", { name: home.displayName });
  await page.getByRole("textbox", { name: /^Message/ }).waitFor();
  await list.getByRole("button", { name: "open-5", exact: true }).focus();
  expect(await list.getByRole("listitem").count()).toBeLessThan(70);
  for (const [key, name] of [
    ["End", "open-399"],
    ["ArrowUp", "open-398"],
    ["Home", "room-7"],
  ] as const) {
    await page.keyboard.press(key);
    expect(await focusedName(page)).toBe(name);
  }
});
