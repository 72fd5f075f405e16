/*
 * Drives the built page in a browser against a scripted core, and follows a search from the field
 * to its results. The tests script an account, open the page, and then compare what is drawn with
 * what the core was sent. `parse` plays the core's part in reading typed words, and `found` makes
 * results whose counts and event ids the assertions rely on. Where a test has to act between a
 * request and its answer, it calls `holds` before the step that sends the request, and gives the
 * answer by hand later.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { ParsedSearch, SearchChip, SearchResults } from "../../shared/core-port/reading.ts";
import { builtPages } from "../../testing/built-page.ts";
import { drawnSince, notesDrawings } from "../../testing/drawings.ts";
import { member, message, messageLine } from "../../testing/records.ts";
import { livelyAccount, people, rooms } from "../../testing/stories.ts";
import { focusedName, settled } from "../../testing/test-browser.ts";

const openPage = builtPages();

const kofi = member("Kofi Mensah");

/** Takes out the few filters of these tests, as the core would. */
function parse(text: string): ParsedSearch {
  // The filter callback does two jobs: it collects chips and keeps the plain words. "green
  // has:link tea" gives the words "green tea" and one Link chip; the empty strings that double
  // spaces leave are dropped.
  const chips: SearchChip[] = [];
  const words = text.split(" ").filter((word) => {
    // `exec` gives null for a word that is no such date, and `?? []` then leaves `day` undefined.
    // So "on:2026-01-05" becomes a chip, while "on:yesterday" stays a plain word.
    const [, day] = /^on:(\d{4}-\d\d-\d\d)$/.exec(word) ?? [];
    if (/^from:.*kofi/i.test(word)) chips.push({ kind: "Person", key: "from", userId: kofi.userId });
    else if (word === "has:link") chips.push({ kind: "Content", content: "Link" });
    else if (day) chips.push({ kind: "Day", key: "on", day });
    else return word !== "";
    return false;
  });
  const has = (kind: SearchChip["kind"]): boolean => chips.some((chip) => chip.kind === kind);
  // The filters are rebuilt from the chips, so the two cannot disagree. A Day chip adds nothing
  // here: it can be seen in `chips` alone.
  const filters = { from: has("Person") ? [kofi.userId] : [], has: has("Content") ? (["Link"] as const) : [] };
  return { words: words.join(" "), chips, filters: { ...filters, mentions: [], authorTypes: [] } };
}

/**
 * Each count is also the number of hits, so these results are complete unless a test overrides
 * them. `found([rooms.welcome, 2])` gives the ids `$welcome-0` and `$welcome-1`; without arguments
 * there are no rooms at all.
 */
const found = (...counts: readonly (readonly [typeof rooms.welcome, number])[]): SearchResults => ({
  rooms: counts.map(([room, count]) => ({
    ...{ room, count },
    hits: Array.from({ length: count }, (_, index) => ({
      eventId: `$${room.displayName}-${index}`,
      message: messageLine(people.kofi, "tea"),
      runs: [{ text: "tea", isMatch: true }],
    })),
  })),
});

/**
 * The search gets the same results whatever it is asked for, so a test that cares about words,
 * filters or order has to look at `core.sent("searchMessages")`.
 */
const accountThatFinds = (results: SearchResults) =>
  livelyAccount()
    .answers("parseSearchWords", (_, text) => parse(text))
    .answers("searchMessages", results);

/**
 * The field is named after the open room, so waiting for it under another name also waits for the
 * move to that room.
 */
const fieldOf = (page: Page, room = "seedlings") => page.getByRole("textbox", { name: `Search #${room}`, exact: true });
const resultsOf = (page: Page) => page.getByRole("region", { name: "Search results" });
const titled = (page: Page, title: string) => resultsOf(page).getByRole("heading", { name: title, level: 2 });
const chipsOf = (page: Page) => page.getByRole("list", { name: "Filters" }).getByRole("listitem").allTextContents();

test("words and filters become one search, and what is typed meanwhile wins over it", async () => {
  const core = accountThatFinds(found([rooms.seedlings, 1]));
  const page = await openPage(core);
  const field = fieldOf(page);
  await field.click();
  await page.getByRole("group", { name: "Filters" }).getByText("From a specific user").click();
  await page.keyboard.type("kofi");
  await page.getByRole("group", { name: "From" }).getByRole("button", { name: "Kofi Mensah" }).click();
  expect(await chipsOf(page)).toEqual(["from:Kofi Mensah"]);
  await page.keyboard.type("green has:link tea");
  // No text is parsed before Enter: Kofi's chip came from picking a suggestion, and "has:link"
  // still stands in the field as text.
  expect(core.sent("parseSearchWords")).toEqual([]);

  // The hold is set before Enter, so that the request cannot be answered at once. `late` is there
  // as soon as the core has been asked.
  const parsing = core.holds("parseSearchWords");
  await page.keyboard.press("Enter");
  const late = await parsing;
  // This letter makes the text differ from the one being parsed. Were the late answer still
  // applied, the "s" would be lost or a search for "green tea" would run.
  await page.keyboard.type("s");
  late.answer(parse(late.args[1]));
  await page.keyboard.press("Enter");
  await titled(page, "1 Result").waitFor();
  expect(await field.inputValue()).toBe("green teas");
  expect(await chipsOf(page)).toEqual(["from:Kofi Mensah", "has:link"]);
  // The person picked as a chip and the link typed as text arrive together in one set of filters.
  expect(core.sent("searchMessages"), "one search, for all that stands in the field").toMatchObject([
    [{ kind: "Space" }, rooms.seedlings.roomId, "green teas", { from: [kofi.userId], has: ["Link"] }, "Newest"],
  ]);

  // With the text emptied, Backspace has no letter left to delete and takes the last chip instead.
  await field.fill("");
  await page.getByRole("button", { name: "Remove filter" }).first().click();
  await expect.poll(() => chipsOf(page)).toEqual(["has:link"]);
  await page.keyboard.press("Backspace");
  await expect.poll(() => chipsOf(page)).toEqual([]);
  await page.keyboard.press("Escape");
  await resultsOf(page).waitFor({ state: "detached" });
  // Neither emptying the text nor removing the chips has searched again.
  expect(core.sent("searchMessages")).toHaveLength(1);
});

test("results follow a jump into another room as they are, and are searched for again only when asked", async () => {
  const last = message(people.kofi, "tea", { eventId: "$welcome-1" });
  // The timeline holds the message only when it is opened around `$welcome-1`, the second of the
  // two welcome hits. Seeing "tea" in that room therefore shows that the jump went to this very
  // event.
  const core = accountThatFinds(found([rooms.seedlings, 30], [rooms.welcome, 2])).starts("timeline", (_, around) => [
    { kind: "Reset", values: around === last.eventId ? [last] : [] },
  ]);
  const page = await openPage(core);
  const searches = () => core.sent("searchMessages").length;
  await fieldOf(page).fill("tea");
  await page.keyboard.press("Enter");
  await titled(page, "32 Results").waitFor();
  const tile = resultsOf(page).getByRole("region", { name: "welcome" }).getByRole("listitem").last();
  const jump = tile.getByRole("button", { name: "Jump" });
  expect(await tile.getAttribute("data-jump")).toBe("Hidden");
  await jump.focus();
  expect(await tile.getAttribute("data-jump")).toBe("Shown");
  const scrollTop = () => tile.evaluate((element) => element.closest("[data-bar]")?.scrollTop ?? 0);
  const before = await scrollTop();
  // The welcome hits stand below thirty others, so the list must be scrolled far down by now.
  // Without this check, the comparison after the jump would also pass for a list that had been at
  // the top all along.
  expect(before).toBeGreaterThan(500);
  await page.keyboard.press("Enter");
  await fieldOf(page, "welcome").waitFor();
  await page.getByRole("list", { name: "Messages in welcome" }).getByText("tea").waitFor();
  expect([await scrollTop(), await fieldOf(page, "welcome").inputValue(), searches()]).toEqual([before, "tea", 1]);

  // This holds back the search by "Most Relevant" while the later one by "Oldest" is answered, so
  // the two answers arrive in the wrong order.
  const older = core.holds("searchMessages");
  await page.getByRole("button", { name: "Sort" }).click();
  await page.getByRole("menuitemradio", { name: "Most Relevant" }).click();
  await titled(page, "Searching…").waitFor();
  const sorted = await older;
  await page.getByRole("button", { name: "Sort" }).click();
  await page.getByRole("menuitemradio", { name: "Oldest" }).click();
  await titled(page, "32 Results").waitFor();
  // The overtaken search now answers with nothing. If it were taken, it would replace the 32
  // results with "No results found".
  sorted.answer(found());
  // Three searches so far: the first one and one for each change of order. A new order also begins
  // at the top of the list.
  expect([await scrollTop(), searches()]).toEqual([0, 3]);
  expect(await resultsOf(page).getByText("No results found").count(), "the older search's answer").toBe(0);

  await fieldOf(page, "welcome").press("Enter");
  await expect.poll(searches, { message: "the same words once more" }).toBe(4);
  // Going to a room by the navigation ends the search, unlike a jump from a result: the results
  // close and the new field is empty.
  await page.getByRole("navigation").last().getByRole("button", { name: "harvest-party" }).click();
  await resultsOf(page).waitFor({ state: "detached" });
  expect(await fieldOf(page, "harvest-party").inputValue()).toBe("");
});

test("what this device has seen shows at once, and stays where it is while the homeserver adds to it", async () => {
  // `left: "Coming"` says that more results are on their way, which the title shows as "30+".
  const core = accountThatFinds({ ...found([rooms.seedlings, 30]), left: "Coming" });
  const more = core.holds("moreSearchResults");
  const page = await openPage(core);
  await fieldOf(page).fill("tea");
  await page.keyboard.press("Enter");
  await titled(page, "30+ Results").waitFor();
  // The twenty-first tile lies far enough down that anything put in above it would move it.
  const tile = resultsOf(page).getByRole("listitem").nth(20);
  await tile.getByRole("button", { name: "Jump" }).focus();
  const tileTop = async () => (await tile.boundingBox())?.y;
  // The entries are awaited in order, so the tile's place is measured before the answer that may
  // move it is given.
  const [before, { answer }] = [await tileTop(), await more];
  const [shown] = found([rooms.seedlings, 30]).rooms;
  const [older] = found([rooms.harvest, 5]).rooms;
  if (!shown || !older) throw new Error("nothing was found");
  // Five hits in another room come in above the seedlings and five more below them. The count
  // becomes 5 + 35 = 40, and without `left` the title loses its plus sign.
  answer({
    rooms: [
      older,
      { ...shown, count: 35, hits: [...shown.hits, ...older.hits.map((hit) => ({ ...hit, eventId: "$" }))] },
    ],
  });
  await titled(page, "40 Results").waitFor();
  // The tile is looked up within its own room, because the five harvest hits now come first and
  // the twenty-first tile of the whole list is another one.
  const moved = resultsOf(page).getByRole("region", { name: "seedlings" }).getByRole("listitem").nth(20);
  expect((await moved.boundingBox())?.y).toBeCloseTo(before ?? 0);
  expect(await focusedName(page)).toBe("Jump");
});

test("what is counted can all be reached, and nothing is said to be missing while the homeserver may have it", async () => {
  const nothing = { ...found(), left: "OnHomeserver" as const };
  const core = accountThatFinds(nothing);
  const page = await openPage(core);
  await fieldOf(page).fill("tea");
  await page.keyboard.press("Enter");
  await titled(page, "Nothing Found Yet").waitFor();
  expect(await page.getByText("No results found").count()).toBe(0);
  const more = core.holds("moreSearchResults");
  await resultsOf(page).getByRole("button", { name: "Keep Searching" }).click();
  await titled(page, "Searching…").waitFor();
  const [all] = found([rooms.seedlings, 12]).rooms;
  if (!all) throw new Error("nothing was found");
  // The room counts twelve hits but brings only five, which is what makes "Load more" appear.
  (await more).answer({ rooms: [{ ...all, hits: all.hits.slice(0, 5) }] });
  await titled(page, "12 Results").waitFor();
  const tiles = resultsOf(page).getByRole("listitem");
  expect(await tiles.count()).toBe(5);
  // Eight hits come back, from index 4 to 11, and the first of them is already shown. Five tiles
  // and eight hits must make 12, not 13, so the repeated event may be drawn only once.
  core.answers("moreSearchHits", all.hits.slice(4));
  await resultsOf(page).getByRole("button", { name: "Load more" }).click();
  await expect.poll(() => tiles.count()).toBe(12);
  expect(await resultsOf(page).getByRole("button", { name: "Load more" }).count()).toBe(0);

  // More results are announced, but fetching them fails. The one hit stays, the count stays open
  // as "1+", and the reader can ask again by the button.
  core.refuses("moreSearchResults", "Network");
  core.answers("searchMessages", { ...found([rooms.seedlings, 1]), left: "Coming" });
  await fieldOf(page).press("Enter");
  await resultsOf(page).getByRole("button", { name: "Keep Searching" }).waitFor();
  await titled(page, "1+ Results").waitFor();
});

test("a message that is deleted goes from the results, and one of a thread is opened there", async () => {
  const results = found([rooms.seedlings, 3]);
  const [first] = results.rooms[0]?.hits ?? [];
  if (!first) throw new Error("nothing was found");
  const inThread = { ...first, message: { ...first.message, threadRootId: "$root" } };
  const core = accountThatFinds({
    rooms: results.rooms.map((entry) => ({ ...entry, hits: [inThread, ...entry.hits.slice(1)] })),
  });
  const page = await openPage(core);
  await fieldOf(page).fill("tea");
  await page.keyboard.press("Enter");
  await titled(page, "3 Results").waitFor();
  // `$seedlings-2` is the third hit and goes; `$elsewhere` is among no results and must change
  // nothing.
  core.feeds("deletions", ["$seedlings-2", "$elsewhere"]);
  await titled(page, "2 Results").waitFor();
  await resultsOf(page).getByRole("button", { name: "Jump" }).first().press("Enter");
  // The hit that carries a `threadRootId` opens the timeline of its thread, not just that of the
  // room.
  await core.followed("timeline", { roomId: rooms.seedlings.roomId, threadRootId: "$root" });
  await page.getByRole("complementary", { name: "Thread" }).getByRole("button", { name: "Close" }).click();
  // The results have outlasted the thread, and the deleted message has not come back.
  await titled(page, "2 Results").waitFor();
});

test("another scope searches again once it is kept, and stands for this run where the disk refuses it", async () => {
  const core = accountThatFinds(found());
  const page = await openPage(core);
  const choose = async (scope: string) => {
    await page.getByRole("button", { name: "Search options" }).click();
    await page.getByRole("menuitemradio", { name: scope }).click();
  };
  // Escape closes the menu again, so that the next step can open it by the same button.
  const chosen = async () => {
    await page.getByRole("button", { name: "Search options" }).click();
    const label = await page.getByRole("menuitemradio", { checked: true }).textContent();
    await page.keyboard.press("Escape");
    return label;
  };
  await fieldOf(page).fill("tea");
  await page.keyboard.press("Enter");
  await page.getByText("banana is here for you.").waitFor();
  // This scope is already set, so `choose` in `useSearchScope` returns early. That is why four
  // choices in this test make only three calls of `setSetting`.
  await choose("Search this space");
  await choose("Search this channel");
  await core.asked("searchMessages", 2);
  // After this refusal the choice does not hold even for this run, so the menu goes back to the
  // channel.
  core.refuses("setSetting", "Failed");
  await choose("Search this space");
  await expect.poll(chosen).toBe("Search this channel");
  // With this refusal the choice does stand for the run, and the reader is told that it was not
  // saved. No third search follows, since `onKept` runs only after `setSetting` has succeeded.
  core.refuses("setSetting", "Store");
  await choose("Search this space");
  await page.getByText("The search setting could not be saved for the next start.").waitFor();
  expect([await chosen(), core.sent("searchMessages").length]).toEqual(["Search this space", 2]);
  expect(core.sent("setSetting")).toHaveLength(3);

  core.refuses("searchMessages", "Failed");
  await fieldOf(page).press("Enter");
  await page.getByText("The search could not be run.").waitFor();
});

test("the dialogue of filters keeps whom it was opened with, and has the core look at its dates first", async () => {
  // The room lists no members, so Kofi's name is not known and both the dialogue and the chips
  // show his user id.
  const core = accountThatFinds(found()).starts("members", { isDirect: false, groups: [] });
  const page = await openPage(core);
  await fieldOf(page).fill("from:kofi tea");
  await page.keyboard.press("Enter");
  await titled(page, "No Results").waitFor();
  await page.getByRole("button", { name: "Filters" }).click();
  const dialog = page.getByRole("dialog", { name: "Filters" });
  await dialog.getByRole("combobox", { name: "From" }).getByText(kofi.userId).waitFor();
  await dialog.getByRole("button", { name: "Add date" }).click();
  await dialog.getByRole("combobox", { name: "Date 1 kind" }).click();
  await page.getByRole("option", { name: "On" }).click();
  // `parse` makes no Day chip of "yesterday". The dialogue has to stay open, name the form it
  // wants and start no search.
  await dialog.getByRole("textbox", { name: "Date 1 day" }).fill("yesterday");
  await dialog.getByRole("button", { name: "Apply Filters" }).click();
  await dialog.getByText("Enter each date as YYYY-MM-DD.").waitFor();
  expect(core.sent("searchMessages")).toHaveLength(1);
  // The spaces have to be trimmed before the day is put into words: `parse` splits at spaces and
  // would not see a date in "on: 2026-01-05".
  await dialog.getByRole("textbox", { name: "Date 1 day" }).fill(" 2026-01-05 ");
  await dialog.getByRole("button", { name: "Apply Filters" }).click();
  await dialog.waitFor({ state: "detached" });
  await expect.poll(() => chipsOf(page)).toEqual([`from:${kofi.userId}`, "on:2026-01-05"]);
  expect(await fieldOf(page).inputValue()).toBe("tea");
  await core.asked("searchMessages", 2);

  await page.getByRole("button", { name: "Filters" }).click();
  // `dialog` is a locator and looks afresh each time it is used, so it also finds the dialogue
  // that has just been opened anew.
  const clearing = dialog.getByRole("button", { name: "Clear Filters" });
  await clearing.press("Enter");
  await dialog.getByRole("combobox", { name: "From" }).getByText(kofi.userId).waitFor({ state: "detached" });
  // The focus is read only once the page has settled, so that a late drawing which drops it would
  // still be noticed.
  await settled(page);
  expect(await clearing.evaluate((button) => button === document.activeElement), "the keyboard stays").toBe(true);
  await dialog.getByRole("button", { name: "Apply Filters" }).click();
  await expect.poll(() => chipsOf(page)).toEqual([]);
  await core.asked("searchMessages", 3);
});

test("in a narrow window a press into the field leads back from a message to the results, where they were", async () => {
  const core = accountThatFinds(found([rooms.seedlings, 30]));
  // At this width the results and the messages do not stand side by side: opening a hit takes the
  // results away.
  const page = await openPage(core, { width: 940, height: 500 });
  await fieldOf(page).fill("tea");
  await page.keyboard.press("Enter");
  await resultsOf(page).getByRole("button", { name: "Jump" }).last().focus();
  const scrollTop = () =>
    resultsOf(page)
      .getByRole("listitem")
      .last()
      .evaluate((element) => element.closest("[data-bar]")?.scrollTop ?? 0);
  const before = await scrollTop();
  // `force` skips the check that nothing else would receive the click, so the press lands at the
  // matched word whatever lies over it.
  await resultsOf(page).getByRole("listitem").last().locator("mark").click({ force: true });
  await resultsOf(page).waitFor({ state: "detached" });
  await fieldOf(page).click();
  await titled(page, "30 Results").waitFor();
  // The results come back at their old place without being searched for again.
  expect([await scrollTop(), core.sent("searchMessages").length]).toEqual([before, 1]);
  expect(before).toBeGreaterThan(500);
});

test("Tab leads from the field to what it has found, and only then to the messages", async () => {
  const page = await openPage(accountThatFinds(found([rooms.seedlings, 1])));
  await fieldOf(page).fill("tea");
  await page.keyboard.press("Enter");
  await titled(page, "1 Result").waitFor();
  const stops: unknown[] = [];
  // One result means one "Jump" button, so the sixth stop is the first beyond the results: a
  // message, whose label begins with its sender.
  for (let stop = 0; stop < 6; stop += 1) {
    await page.keyboard.press("Tab");
    stops.push(await focusedName(page));
  }
  expect(stops).toEqual(["Clear", "Filters", "Sort", "Search options", "Jump", expect.stringMatching(/^Kofi Mensah/)]);
});

test("in a low window the suggestions stay clear of what is typed, and scroll", async () => {
  // Thirty people are more than fit into a window 400 pixels high, so the card has to scroll.
  const members = Array.from({ length: 30 }, (_, index) => member(`Neighbour ${index}`));
  const core = accountThatFinds(found()).starts("members", { isDirect: false, groups: [{ role: "Member", members }] });
  const page = await openPage(core, { width: 752, height: 400 });
  await fieldOf(page).click();
  await page.keyboard.type("from:");
  const card = page.getByRole("group", { name: "From" });
  await card.getByText("Neighbour 0").waitFor();
  const [field, box] = [await fieldOf(page).boundingBox(), await card.boundingBox()];
  // The card must begin below the lower edge of the field, or it would cover the text being typed.
  expect(box?.y).toBeGreaterThan((field?.y ?? 0) + (field?.height ?? 0));
  await card.getByRole("button", { name: "Neighbour 7" }).click();
  expect(await chipsOf(page)).toEqual(["from:Neighbour 7"]);
  await page.keyboard.type("has:");
  await page.getByRole("group", { name: "Has" }).getByRole("button", { name: "link" }).click();
  await page.keyboard.type("tea");
  // The first chip must still begin where the line itself begins. If the line had scrolled
  // sideways to follow the typing, the chip would lie further left.
  const [line, chip] = [fieldOf(page).locator(".."), page.getByRole("list", { name: "Filters" }).getByRole("listitem")];
  expect((await chip.first().boundingBox())?.x, "both in view").toBe((await line.boundingBox())?.x);
});

test("a letter draws the field, and neither the room nor its results", async () => {
  const page = await openPage(accountThatFinds(found([rooms.seedlings, 20])), { prepare: notesDrawings });
  await fieldOf(page).fill("tea");
  await page.keyboard.press("Enter");
  await titled(page, "20 Results").waitFor();
  // Waits until nothing more is drawn, so that drawings left over from the search are not counted
  // against the letter typed next.
  await expect.poll(async () => (await drawnSince(page)).length).toBe(0);
  await page.keyboard.type("s");
  // Twenty results are shown, so drawing each of them again would already go past ten.
  expect((await drawnSince(page)).length).toBeLessThan(10);
});
