/*
 * Drives the thread list in a page against a scripted core. Each test sets what the core answers,
 * presses the Threads button, and checks both what the reader sees and what was asked of the core.
 * Between them they cover opening a thread, paging past a failure, and a refused list that
 * recovers.
 */
import { expect, test, vi } from "vitest";
import type { MessageLine } from "../../shared/core-port/messages.ts";
import type { PersonFace } from "../../shared/core-port/people.ts";
import type { ThreadEntry } from "../../shared/core-port/reading.ts";
import { auditedPages } from "../../testing/audited-page.ts";
import { livelyAccount, people, reconnect, rooms } from "../../testing/stories.ts";

const open = auditedPages();
const { roomId } = rooms.seedlings;

const line = ({ userId, displayName, avatarIndex, initials }: PersonFace, preview: string): MessageLine => ({
  ...{ senderId: userId, senderName: displayName, senderAvatarIndex: avatarIndex, senderInitials: initials },
  ...{ timestampMs: 0, preview, isEmote: false },
});
const courgettes: ThreadEntry = {
  rootEventId: "$courgettes",
  root: line(people.tomasz, "There is always a bed for courgettes."),
  latest: line(people.lea, "Then I'll bring the seeds."),
  replyCount: 5,
  hasUnread: true,
};
/**
 * The empty preview and the missing media leave threadTitle its fallback, "Thread". Without a
 * latest reply the row ends after the starter's name.
 */
const untitled: ThreadEntry = { rootEventId: "$picture", root: line(people.kofi, ""), replyCount: 1, hasUnread: false };

test("the list names each thread and opens it beside the room, with its title at once", async () => {
  const core = livelyAccount().starts("threadList", [courgettes, untitled]);
  // Holding the first page back keeps the card loading while its threads are already listed, so
  // both can be checked together.
  const first = core.holds("loadMoreThreads");
  const { page, press, dialog, until, audit } = await open(core);
  await press("Threads");
  await until("Loading threads…");
  const rows = dialog.getByRole("listitem");
  await rows.first().waitFor();
  expect(await rows.allInnerTexts()).toEqual([
    expect.stringMatching(
      /bed for courgettes.*5 replies\s+started by Tomasz Zieliński\s+NEW.*Then I'll bring the seeds/s,
    ),
    expect.stringMatching(/^Thread\s+1 reply\s+started by Kofi Mensah$/),
  ]);
  // True means that this was the last page, so more turns false and no button is offered.
  (await first).answer(true);
  await dialog.getByRole("status").waitFor({ state: "detached" });
  expect(await dialog.getByRole("button", { name: "Load more" }).count()).toBe(0);
  await audit("the threads", dialog);

  await rows.first().getByRole("button").click();
  const thread = page.getByRole("complementary", { name: "Thread" });
  await thread.getByRole("heading", { name: "There is always a bed for courgettes." }).waitFor();
  // The list is let go in the effect's clean-up, after the card has gone, so this is waited for.
  await vi.waitFor(() => expect(core.follows("threadList")).toEqual([]));
  // No threadRoot request was sent, because the row passed its root message along with the pick.
  expect([await dialog.count(), core.sent("threadRoot")]).toEqual([0, []]);

  // Asked for again, it takes what is written next.
  await page.getByRole("textbox", { name: /^Message #/ }).click();
  await press("Threads");
  await rows.first().getByRole("button").click();
  await page.keyboard.type("For the thread");
  expect(await thread.getByRole("textbox", { name: /^Message/ }).innerText()).toBe("For the thread");
});

test("pages are asked for one at a time, and one that failed can be asked for again", async () => {
  const core = livelyAccount().starts("threadList", []).answers("loadMoreThreads", false);
  const { button, press, dialog, until } = await open(core);
  await press("Threads");
  await button("Load more").waitFor();
  const second = core.holds("loadMoreThreads");
  // The second click finds a page under way and asks for nothing. With the first page that makes
  // two requests in all, as counted below.
  await button("Load more").dblclick();
  (await second).refuse("Network");
  await until("More threads could not be loaded.");
  expect(core.sent("loadMoreThreads")).toEqual([[roomId], [roomId]]);
  core.answers("loadMoreThreads", true);
  await press("Load more");
  await until("There are no threads yet.");
  await press("Threads");
  await vi.waitFor(() => expect(core.follows("threadList")).toEqual([]));
  expect(await dialog.count()).toBe(0);
});

test("threads that are there stay where the list could not be loaded, until the homeserver is back", async () => {
  // Threads arrive through the open listing and not through the page's answer, so refusing the
  // page leaves them in place.
  const core = livelyAccount().starts("threadList", [untitled]).refuses("loadMoreThreads", "Network");
  const { press, dialog, until, key } = await open(core);
  await press("Threads");
  await until("The threads could not be loaded.");
  expect(await dialog.getByRole("listitem").count()).toBe(1);
  expect(await dialog.getByRole("button", { name: "Load more" }).count()).toBe(0);
  // This has to be set before the reconnect, since the list is then opened anew and asks for its
  // first page at once.
  core.answers("loadMoreThreads", true);
  reconnect(core);
  await dialog.getByText("The threads could not be loaded.").waitFor({ state: "detached" });
  await dialog.getByRole("listitem").waitFor();
  await key("Escape");
  expect([await dialog.count(), core.sent("markRead")]).toEqual([0, []]);
});
