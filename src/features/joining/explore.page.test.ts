/*
 * Drives the Explore page in a browser against a scripted core, from the first read of the
 * directory to opening or joining a room. A test sets standing answers with answers or refuses,
 * and uses holds to keep single calls open until it settles them itself. What the page shows is
 * then compared with the calls that sent recorded. Where nothing visible marks that something was
 * ignored, a short fixed wait gives a wrong result time to appear.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { DirectoryRoom } from "../../shared/core-port/rooms.ts";
import { builtPages } from "../../testing/built-page.ts";
import { drawnSince, notesDrawings, subjectsOf } from "../../testing/drawings.ts";
import { gardenTree, livelyAccount, rooms, spaces } from "../../testing/stories.ts";

const openPage = builtPages();

/**
 * Later spreads win, so more can replace any default. The id follows from the name unless it is
 * given: listed("go") has the id "!go:talvero.test".
 */
const listed = (name: string, more: Partial<DirectoryRoom> = {}): DirectoryRoom => ({
  ...{ roomId: `!${name}:talvero.test`, name, isSpace: false, isJoined: false, joinedCount: 2 },
  ...{ avatarIndex: 0, initials: name.slice(0, 1) },
  ...more,
});
/**
 * Numbers the rooms without gaps: many(6, 6) gives "room 6" to "room 11", so pages cut from
 * different ranges share no id.
 */
const many = (from: number, count: number) =>
  Array.from({ length: count }, (_, index) => listed(`room ${from + index}`));

const field = (page: Page) => page.getByRole("textbox", { name: "Search servers" });
const cards = (page: Page) => page.getByRole("list", { name: "Directory" }).getByRole("button");
/**
 * Reads the element that labels each card, not the card's whole text, which also holds the member
 * count. It takes the cards as they are at that moment without waiting, which is why callers poll
 * it.
 */
const namesOf = (page: Page) =>
  cards(page).evaluateAll((all) =>
    all.map((card) => document.getElementById(card.getAttribute("aria-labelledby") ?? "")?.textContent),
  );
const explore = (page: Page) => page.getByRole("button", { name: "Explore Discoverable Servers" }).click();

test("answers to an earlier search are dropped, failures too", async () => {
  const core = livelyAccount().answers("searchDirectory", { rooms: [listed("found")] });
  // The two holds take the first two searches in order, and the third falls through to the
  // standing answer "found". They are set up before the page opens, because the first read starts
  // as soon as Explore shows.
  const [first, second] = [core.holds("searchDirectory"), core.holds("searchDirectory")];
  const page = await openPage(core);
  await explore(page);
  await page.getByText("Loading servers…").waitFor();
  await field(page).fill(" ab");
  await page.getByRole("region", { name: 'Search results for "ab"' }).waitFor();
  await field(page).fill("");
  await expect.poll(() => namesOf(page)).toEqual(["found"]);
  // Both answers belong to rounds that are over. Taken by mistake, the first would add "late" to
  // the list and the second would put a failure under it.
  (await first).answer({ rooms: [listed("late")], next: "later" });
  (await second).refuse("Server");
  await page.waitForTimeout(200);
  expect(await namesOf(page)).toEqual(["found"]);
  await page.getByRole("region", { name: "Servers", exact: true }).waitFor();
  // The term is sent without its blanks, and an empty one goes out as undefined, so clearing the
  // field asks for the whole directory again.
  expect(core.sent("searchDirectory")).toEqual([
    [undefined, undefined],
    ["ab", undefined],
    [undefined, undefined],
  ]);
});

test("short and empty pages are read on until the view is full, and only the last one ends the search", async () => {
  // Without a term the directory has no end, and its even pages are empty: page 0 gives nothing,
  // page 1 rooms 6 to 11, page 2 nothing, page 3 rooms 18 to 23. With a term there are two empty
  // pages, and the second leads nowhere.
  const core = livelyAccount().answers("searchDirectory", (term, since) => {
    if (term !== undefined) return { rooms: [], ...(since === undefined && { next: "1" }) };
    const page = Number(since ?? 0);
    return { rooms: page % 2 === 0 ? [] : many(page * 6, 6), next: String(page + 1) };
  });
  const page = await openPage(core);
  await explore(page);
  // More than ten cards take four reads, since pages 0 to 3 bring 0, 6, 0 and 6 rooms. An empty
  // page therefore must not stop the reading.
  await expect.poll(() => cards(page).count()).toBeGreaterThan(10);
  await page.waitForTimeout(200);
  const asked = core.sent("searchDirectory").length;
  // As every page names a next one, only a full view can stop the reads. The bound fails if they
  // run on regardless.
  expect(asked).toBeLessThan(12);
  await cards(page).last().scrollIntoViewIfNeeded();
  await core.asked("searchDirectory", asked + 1);

  await field(page).fill("nobody");
  await page.getByText("No servers match.").waitFor();
  // An empty first page that names a next one must not yet say that nothing matches. The line is
  // due only after page "1" came back empty with no successor.
  expect(core.sent("searchDirectory").filter(([term]) => term === "nobody")).toEqual([
    ["nobody", undefined],
    ["nobody", "1"],
  ]);
});

test("a page that can't be read keeps those before it, and is read again when the reader asks for it", async () => {
  const core = livelyAccount().answers("searchDirectory", (_, since) => {
    // Only the first page can be read. It fills too little of the view, so the read of "more"
    // follows unasked and fails.
    if (since === undefined) return { rooms: [listed("one")], next: "more" };
    throw new Error("no connection");
  });
  const page = await openPage(core);
  await explore(page);
  await page.getByText("The directory could not be read: no connection.").waitFor();
  // The page read again repeats "one". Rooms are kept by their id, so the list ends as "one",
  // "two" and not with "one" twice.
  core.answers("searchDirectory", { rooms: [listed("one"), listed("two")] });
  await page.getByRole("button", { name: "Try again" }).press("Enter");
  await expect.poll(() => namesOf(page)).toEqual(["one", "two"]);
  // The failure leaves the mark of the next page in place. The third call therefore asks for
  // "more" again and doesn't start the directory over.
  expect(core.sent("searchDirectory")).toEqual([
    [undefined, undefined],
    [undefined, "more"],
    [undefined, "more"],
  ]);
  // The pressed button vanishes with the failure, and focus must land in the search field instead
  // of getting lost.
  expect(await field(page).evaluate((element) => element === document.activeElement)).toBe(true);
});

test("a card opens what the reader has joined, and shows anything else before it is joined", async () => {
  // The counts 1234 and 1 also cover the grouped "1,234 Members" and the singular "1 Member", by
  // which the cards are found below.
  const choir = listed("Town choir", { roomId: rooms.choir.roomId, isJoined: true, joinedCount: 1234 });
  const books = listed("Slow Readers", { roomId: spaces.books.spaceId, isSpace: true, isJoined: true, joinedCount: 1 });
  const core = livelyAccount()
    .answers("searchDirectory", { rooms: [choir, books, listed("chess", { alias: "#chess:x" }), listed("go")] })
    .answers("checkRoomAddress", undefined)
    .refuses("previewRoom", "NotFound");
  const page = await openPage(core);
  await explore(page);
  // "chess" has an alias and is asked for by it, while "go" has none and falls back to its room
  // id.
  for (const [name, address] of [
    ["chess", "#chess:x"],
    ["go", "!go:talvero.test"],
  ] as const) {
    await cards(page).filter({ hasText: name }).click();
    await page.getByRole("dialog").getByText("No room was found at that address.").waitFor();
    expect(await page.getByRole("dialog").getByLabel("Address").inputValue()).toBe(address);
    await page.keyboard.press("Escape");
  }
  await page.getByText("1,234 Members").click();
  await page.getByRole("heading", { level: 1, name: "Town choir" }).waitFor();
  await explore(page);
  await page.getByText("1 Member", { exact: true }).click();
  await page.getByRole("navigation", { name: "Slow Readers" }).waitFor();
});

test("with 2,000 cards on show a further page draws only its own", async () => {
  const core = livelyAccount().answers("searchDirectory", { rooms: many(0, 2000), next: "more" });
  const page = await openPage(core, { prepare: notesDrawings });
  await explore(page);
  const card = (name: string) => page.getByText(name, { exact: true });
  await card("room 1999").waitFor({ state: "attached" });
  // Set up before the scroll that sets off the read, so that this call is held and doesn't get the
  // standing answer of 2,000 rooms.
  const next = core.holds("searchDirectory");
  // A look for each card's role takes a busy machine longer than a page may take.
  await card("room 1999").scrollIntoViewIfNeeded();
  const { answer } = await next;
  // The result is dropped on purpose: what was drawn up to here must not count in the next call,
  // which is to see the new page alone.
  await drawnSince(page);
  answer({ rooms: many(2000, 30) });
  await card("room 2029").waitFor({ state: "attached" });
  // Thirty new rooms mean thirty drawings. A higher number would show that cards already on the
  // page were drawn again.
  expect(subjectsOf(await drawnSince(page), "room", "onChoose")).toHaveLength(30);
});

test("whoever is put out of the room under the search goes on searching, and is led on when they come back", async () => {
  const core = livelyAccount().answers("searchDirectory", { rooms: [] });
  const page = await openPage(core);
  await page.getByRole("heading", { level: 1, name: "seedlings" }).waitFor();
  await explore(page);
  await field(page).click();
  await page.keyboard.type("ch");
  // The categories stay but lose their rooms, so the room that was open before Explore is no
  // longer in the space's tree.
  const categories = gardenTree.categories.map((category) => ({ ...category, rooms: [] }));
  core.answers("roomPlace", undefined).feeds("spaceTree", { ...gardenTree, categories }, spaces.garden.spaceId);
  await page.waitForTimeout(200);
  await page.keyboard.type("ess");
  // The second half is typed without another click. "ch" and "ess" join up only if the field kept
  // both its text and the focus through the change.
  expect(await field(page).inputValue()).toBe("chess");
  await page.getByRole("button", { name: "Rooftop Garden" }).first().click();
  await page.getByRole("heading", { level: 1, name: "welcome" }).waitFor();
});
