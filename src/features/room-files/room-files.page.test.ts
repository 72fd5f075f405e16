/*
 * Drives the files panel of a room in a real browser page, with a scripted core in place of the
 * homeserver. A test takes the core from sharing(), scripts loadMoreRoomFiles and only then opens
 * the page, because pressing "Files" asks for the first page at once. From there it steers the
 * core by held answers, refusals or fed news. What is checked is both what the panel shows and
 * which requests the core was sent, so paging, retrying and closing are covered along with the
 * looks.
 */
import type { Page } from "playwright-core";
import { expect, test } from "vitest";
import type { MediaInfo } from "../../shared/core-port/messages.ts";
import type { RoomFile } from "../../shared/core-port/reading.ts";
import { auditedPages } from "../../testing/audited-page.ts";
import { drawnSince, notesDrawings } from "../../testing/drawings.ts";
import { colourPicture } from "../../testing/pictures.ts";
import { message } from "../../testing/records.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { livelyAccount, people, reconnect, rooms } from "../../testing/stories.ts";
import { StubBridge } from "../../testing/stub-bridge.ts";
import { focusedName, leadsTo } from "../../testing/test-browser.ts";

const open = auditedPages();
const { roomId } = rooms.seedlings;
const plan = message(people.priya, "The plan of the beds");

/**
 * The id is "$" and the filename, so names within one test must differ. Only "plan.pdf" borrows
 * the id of the message in the timeline, which gives its Jump button a place to lead to. The month
 * counts from 0, so 2 is March, and noon is local time, which keeps the day at 5 March in whatever
 * zone the test runs.
 */
const file = (filename: string, media: Partial<MediaInfo> = {}): RoomFile => ({
  eventId: filename === "plan.pdf" ? (plan.eventId ?? "") : `$${filename}`,
  message: {
    ...{ senderId: people.priya.userId, senderName: "Priya Nair", senderAvatarIndex: 0, senderInitials: "PN" },
    ...{ timestampMs: new Date(2026, 2, 5, 12).getTime(), preview: "", isEmote: false },
  },
  media: { kind: "File", filename, ...media },
});
const picture = (filename: string) => file(filename, { kind: "Image" });

/**
 * Leaves loadMoreRoomFiles unscripted, since the pages are what the tests differ in. It is async
 * only because the picture has to be made first.
 */
const sharing = async (): Promise<ScriptedCore> =>
  livelyAccount()
    .starts("timeline", [{ kind: "Reset", values: [plan] }])
    .answers("openRoomFiles", undefined)
    .answers("closeRoomFiles", undefined)
    .answers("roomFilePicture", await colourPicture(88, 88, "#0a0"));

const panel = (page: Page) => page.getByRole("region", { name: "Files" });
const list = (page: Page, name: string) => panel(page).getByRole("list", { name }).getByRole("listitem");

test("pictures stand as tiles before the other files, and each can be saved and leads to its message", async () => {
  // The kind decides where a file stands, not its name: the sticker "wave.png" is expected among
  // the files, after "frogs", while the two of kind Image become tiles.
  const core = (await sharing()).answers("loadMoreRoomFiles", {
    files: [
      file("plan.pdf", { size: 2048 }),
      picture("roof.png"),
      file("frogs", { kind: "Audio" }),
      file("wave.png", { kind: "Sticker" }),
      picture("shed.png"),
    ],
    hasMore: false,
  });
  const bridge = new StubBridge();
  const { page, press, audit } = await open(core, { bridge });
  await press("Files");
  await panel(page).locator("[data-picture=Loaded]").nth(1).waitFor();
  const names = (all: readonly Element[]) => all.map((one) => one.getAttribute("aria-label"));
  expect(await list(page, "Pictures").getByRole("img").evaluateAll(names)).toEqual(["roof.png", "shed.png"]);
  expect(await list(page, "Files").evaluateAll(names)).toEqual(["plan.pdf", "frogs", "wave.png"]);
  expect(core.sent("roomFilePicture")[0]).toEqual([roomId, "$roof.png", 88, 88]);
  const columns = panel(page)
    .getByRole("list", { name: "Pictures" })
    .evaluate((all) => getComputedStyle(all).gridTemplateColumns);
  // The computed value of gridTemplateColumns lists one width for each column, parted by spaces,
  // so the number of parts is the number of columns.
  expect((await columns).split(" "), "pictures in a row").toHaveLength(4);
  await panel(page).getByText("2.0 KB · Priya Nair · 5 March 2026").waitFor();
  // The line of a file without a size starts at the name. Without "exact" the line of plan.pdf
  // would match too, as it holds the same words after "2.0 KB" (2048 / 1024).
  await panel(page).getByText("Priya Nair · 5 March 2026", { exact: true }).first().waitFor();
  await audit("the files", panel(page));

  await list(page, "Pictures").first().hover();
  await list(page, "Pictures").first().getByRole("button", { name: "Download" }).click();
  const saved = [{ kind: "RoomFile", roomId, eventId: "$roof.png" }, "roof.png"];
  await expect.poll(() => bridge.called("saveFile")).toEqual([saved]);
  const jump = list(page, "Files").first().getByRole("button", { name: "Jump" });
  await leadsTo(page, "The plan of the beds", () => jump.click());
  // At this width the panel stays beside the timeline after a jump. The narrow windows below
  // expect it to give way.
  expect(await panel(page).count()).toBe(1);
});

test("in a narrow window the files wait where they were left while the reader looks at one's message", async () => {
  // With plan.pdf these are 31 rows, which don't fit a height of 500, so the last one is reached
  // by scrolling and there is a position to lose.
  const others = Array.from({ length: 30 }, (_, index) => file(`first ${index}`));
  const core = (await sharing()).answers("loadMoreRoomFiles", { files: [...others, file("plan.pdf")], hasMore: false });
  const { page, press } = await open(core, { width: 940, height: 500 });
  await press("Files");
  const jump = list(page, "Files").last().getByRole("button", { name: "Jump" });
  await jump.scrollIntoViewIfNeeded();
  const left = await jump.boundingBox();
  await leadsTo(page, "The plan of the beds", () => jump.click());
  // A query by role passes over hidden elements, so this also holds for a panel that is kept but
  // not shown.
  await expect.poll(() => panel(page).count()).toBe(0);
  await expect.poll(() => focusedName(page)).toBe("Message #seedlings");
  await press("Files");
  // The box is measured from the window's edge, so an equal one means that the list is scrolled
  // just as far as before. That openRoomFiles was sent once shows that the listing was never
  // opened anew.
  expect(await jump.boundingBox()).toEqual(left);
  expect(core.sent("openRoomFiles")).toHaveLength(1);
});

test("in a narrow window the keyboard is with the files again once the thread of one is closed", async () => {
  // The threadRootId makes the jump open the thread instead of only the timeline.
  const inThread = { ...file("plan.pdf"), message: { ...file("plan.pdf").message, threadRootId: "$root" } };
  const core = (await sharing()).answers("loadMoreRoomFiles", { files: [inThread], hasMore: false });
  const { page, press } = await open(core, { width: 940, height: 500 });
  await press("Files");
  await list(page, "Files").getByRole("button", { name: "Jump" }).click();
  const close = page.getByRole("complementary", { name: "Thread" }).getByRole("button", { name: "Close" });
  await close.press("Enter");
  await expect.poll(() => focusedName(page)).toBe("Close");
  await page.keyboard.press("Enter");
  await expect.poll(() => focusedName(page)).toBe("Message #seedlings");
});

test("each page adds its own files, whatever came before, and one is asked for at a time", async () => {
  const core = (await sharing()).answers("loadMoreRoomFiles", {
    files: Array.from({ length: 40 }, (_, index) => file(`first ${index}`)),
    hasMore: true,
  });
  const { page, button, press } = await open(core, { prepare: notesDrawings });
  await press("Files");
  await button("Load more").waitFor();
  // Keeps the second page back until the test answers it, so that the loading line can be seen and
  // the second click falls into a page under way.
  const later = core.holds("loadMoreRoomFiles");
  await drawnSince(page);
  // The second click must not ask again, as loadMore returns while a page is under way. Two
  // requests in all are expected below: the first page and this one.
  await button("Load more").dblclick();
  await panel(page).getByText("Loading files…").waitFor();
  (await later).answer({ files: [file("second")], hasMore: true });
  await list(page, "Files").nth(40).waitFor();
  expect(core.sent("loadMoreRoomFiles")).toHaveLength(2);
  // Only the row of "second" may be drawn. The 40 rows before it have the same props as before,
  // and drawing them again would make every page slower than the last.
  const drawn = (await drawnSince(page)).filter(({ props }) => props.includes("file"));
  expect(drawn).toHaveLength(1);

  core.refuses("loadMoreRoomFiles", "Network");
  await press("Load more");
  await panel(page).getByText("The files could not be loaded.").waitFor();
  // The 40 and 1 files read so far stay, but the button goes, because a failed page sets "more" to
  // false. The next try comes from the homeserver's return.
  expect([await list(page, "Files").count(), await button("Load more").count()]).toEqual([41, 0]);

  // Has to be scripted before the reconnect, which makes the panel ask again by itself. nth(41) is
  // the 42nd row, the new one after 41.
  core.answers("loadMoreRoomFiles", { files: [file("third")], hasMore: false });
  reconnect(core);
  await list(page, "Files").nth(41).waitFor();
  expect(await panel(page).getByText("The files could not be loaded.").count()).toBe(0);
});

test("a file that is shared meanwhile comes first, once, and one that is deleted goes", async () => {
  const [plans, beans] = [file("plans.pdf"), file("beans.pdf")];
  const core = (await sharing()).answers("loadMoreRoomFiles", { files: [beans, plans], hasMore: false });
  const { page, press } = await open(core);
  await press("Files");
  const names = () => list(page, "Files").evaluateAll((all) => all.map((one) => one.getAttribute("aria-label")));
  await expect.poll(names).toEqual(["beans.pdf", "plans.pdf"]);
  // beans.pdf is in the news and in the page read before. Its listed row is dropped in favour of
  // the one in the news, which leaves peas, beans, plans.
  core.feeds("newFiles", { files: [file("peas.pdf"), beans], deleted: [] });
  await expect.poll(names).toEqual(["peas.pdf", "beans.pdf", "plans.pdf"]);
  // News replace the earlier news as a whole: peas.pdf goes as it is no longer among their files,
  // and plans.pdf, which was listed, goes by its id in "deleted".
  core.feeds("newFiles", { files: [beans], deleted: ["$peas.pdf", plans.eventId] });
  await expect.poll(names).toEqual(["beans.pdf"]);
});

test("pages without files are passed over until one has some or nothing is left", async () => {
  const core = await sharing();
  // The held requests are used up first, then the standing answer below serves the third, which
  // ends the search with hasMore false.
  const pages = [core.holds("loadMoreRoomFiles"), core.holds("loadMoreRoomFiles")];
  core.answers("loadMoreRoomFiles", { files: [], hasMore: false });
  const { page, press } = await open(core);
  await press("Files");
  // One after the other, since the second page is asked for only when the first was answered.
  // Waiting for both at once would never end.
  for (const asked of pages) (await asked).answer({ files: [], hasMore: true });
  await panel(page).getByText("No files have been shared here yet.").waitFor();
  expect(await panel(page).getByRole("button", { name: "Load more" }).count()).toBe(0);
});

test("closing the panel closes the listing once and lets go of every picture, also of one on its way", async () => {
  const core = (await sharing()).answers("loadMoreRoomFiles", {
    files: [picture("roof.png"), picture("shed.png"), picture("late.png")],
    hasMore: true,
  });
  const late = core.holds("roomFilePicture");
  const { page, press } = await open(core, {
    // An init script runs before the page's own scripts, so the URLs the app makes all pass
    // through these counting versions.
    prepare: (loading) =>
      loading.addInitScript(() => {
        const held = new Set<string>();
        // Taken before they are replaced, or the new functions would call themselves.
        const { createObjectURL, revokeObjectURL } = URL;
        URL.createObjectURL = (bytes) => {
          const url = createObjectURL.call(URL, bytes);
          held.add(url);
          return url;
        };
        URL.revokeObjectURL = (url) => {
          held.delete(url);
          revokeObjectURL.call(URL, url);
        };
        Object.assign(window, { held });
      }),
  });
  const held = () => page.evaluate(() => (window as unknown as { held: Set<string> }).held.size);
  // Other parts of the page may hold picture URLs already, so only the difference to this number
  // counts.
  const before = await held();
  await press("Files");
  await panel(page).locator("[data-picture=Loaded]").nth(1).waitFor();
  // Two, not three: the held picture has no bytes yet, and so no URL.
  expect(await held()).toBe(before + 2);
  await panel(page).getByRole("button", { name: "Close" }).click();
  // Answered only after the panel was closed, to show that a picture arriving then leaves no URL
  // behind.
  (await late).answer(await colourPicture(88, 88, "#0a0"));
  await core.asked("closeRoomFiles");
  await expect.poll(held).toBe(before);
  expect(core.sent("closeRoomFiles")).toEqual([[roomId]]);
});
