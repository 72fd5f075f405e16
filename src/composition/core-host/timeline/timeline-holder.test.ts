/*
 * Checks the life of an open timeline through the page's requests and the core's recorded calls:
 * it opens, serves its stream and requests, gives way to another, and is left and closed. Requests
 * and cancels are sent in tight order, with or without turns between them, because what counts is
 * whether the timeline was still open or opening when they came. The last tests cover work that
 * comes after the reader has left.
 */
import { describe, expect, it } from "vitest";
import type { StreamArgs } from "../../../shared/core-port/streams.ts";
import { runSignedIn, turns } from "../../../testing/core-host-run.ts";

const ROOM = { roomId: "!a" };
/**
 * A thread of the same room, so it depends on the timeline of ROOM.
 */
const THREAD = { roomId: "!a", threadRootId: "$root" };

describe("the open timeline", () => {
  it("sends its changes, one message a batch, and is left, then closed, with the reader's typing switched off", async () => {
    const { core, page } = await runSignedIn();
    const timeline = page.follow("timeline", ROOM);
    await turns();
    // Two changes told in one batch arrive as one item that holds both, hence the nested array
    // below.
    core.tells("timeline", "followRows", [{ kind: "Clear" }, { kind: "Truncate", length: 1 }]);
    expect(timeline.items).toEqual([[{ kind: "Clear" }, { kind: "Truncate", length: 1 }]]);
    // Typing is switched on, so that leaving has something to switch off.
    await page.request("setTyping", ROOM, true);
    core.forget();
    // Leaving fails here, and the timeline must be closed nevertheless.
    core.refuses("timeline", "leave", "Network");
    timeline.cancel();
    await turns();
    // Fetching the composer is left out, as it says nothing about the order of leaving.
    const calls = core.calls.filter((call) => call !== "timeline.composer");
    expect(calls).toEqual(["timeline.followRows closed", "composer.typing", "timeline.leave", "timeline.close"]);
    expect(core.lastArgs("composer", "typing")).toEqual([false]);
    expect(timeline.end).toBeUndefined();
  });

  it("replaces the one of another room or the same, the thread ending before its room", async () => {
    const { page } = await runSignedIn();
    const room = page.follow("timeline", ROOM);
    const thread = page.follow("timeline", THREAD);
    await turns();
    // The same room once more: the old stream isn't reused but ends together with its thread, and
    // a new one opens.
    const again = page.follow("timeline", ROOM);
    await turns();
    expect([room.end, thread.end, again.end]).toEqual(["Ended", "Ended", undefined]);
    // Messages other than "end" become an empty array, which flatMap drops. The room was followed
    // first as 1 and the thread as 2, so [2, 1] shows the thread ending first.
    const ended = page.received.flatMap((message) => (message.type === "end" ? message.id : []));
    expect(ended).toEqual([2, 1]);
  });

  // A thread opens only within the open timeline of its own room, and not around an event.
  it.each<[string, StreamArgs<"timeline">, string]>([
    ["another room's thread", [{ roomId: "!b", threadRootId: "$root" }], "the timeline of !b is not open"],
    ["a thread around an event", [THREAD, "$x"], "the thread $root of !a opens on its root only"],
  ])("refuses %s", async (_, args, message) => {
    const { page } = await runSignedIn();
    const room = page.follow("timeline", ROOM);
    const refused = page.follow("timeline", ...args);
    await turns();
    // A refused stream must leave the timeline that is already open alone.
    expect([refused.end, room.end]).toEqual([{ kind: "Failed", message }, undefined]);
  });

  it("lets requests wait for its opening", async () => {
    const { core, page } = await runSignedIn();
    const opened = core.holds("session", "openTimeline");
    core.gives("timeline", "paginateBackwards", true).gives("composer", "send", { kind: "Sent" });
    page.follow("timeline", ROOM);
    // Both are sent while the core still opens the timeline. They must wait for it instead of
    // failing as if none were open.
    const requests = [page.request("paginateBackwards", ROOM, 20), page.request("sendMarkdown", ROOM, "hello")];
    opened.gives(core.object("timeline"));
    expect(await Promise.all(requests)).toEqual([true, { kind: "Sent" }]);
  });

  it("takes what its reader did right before they left, also where all of it comes at once", async () => {
    const { core, page } = await runSignedIn();
    core.gives("composer", "send", { kind: "Sent" });
    const timeline = page.follow("timeline", ROOM);
    await turns();
    core.forget();
    // No turn passes between these requests and the cancel, so they are under way when the
    // timeline is left.
    const requests = [page.request("sendMarkdown", ROOM, "hello"), page.request("setTyping", ROOM, true)];
    timeline.cancel();
    expect(await Promise.all(requests)).toEqual([{ kind: "Sent" }, undefined]);
    await turns();
    // The first call is the reader's own true, the second the false from leaving. The last
    // argument shows that they came in this order.
    expect(core.calls.filter((call) => call === "composer.typing")).toHaveLength(2);
    expect(core.lastArgs("composer", "typing")).toEqual([false]);
    // Once the timeline is gone, typing is refused and doesn't open it again.
    await expect(page.request("setTyping", ROOM, true)).rejects.toThrow("the timeline of !a is not open");
  });

  it("is closed without being followed when it opens after another took its place", async () => {
    const { core, page } = await runSignedIn();
    const opened = core.holds("session", "openTimeline");
    const timeline = page.follow("timeline", ROOM);
    // Takes the place of !a while its opening is still held.
    page.follow("timeline", { roomId: "!b" });
    opened.gives(core.object("timeline"));
    await turns();
    const calls = core.calls.filter((call) => call.startsWith("timeline."));
    // followRows appears once, for !b. The late timeline of !a is only left and closed. Sorted,
    // because the order between the two isn't what is checked.
    expect(calls.toSorted()).toEqual(["timeline.close", "timeline.followRows", "timeline.leave"]);
    expect(timeline.end).toBe("Ended");
  });

  it("takes files that come after the reader has left, and is not read for that", async () => {
    const { core, page } = await runSignedIn();
    core.gives("composer", "sendFiles", { kind: "Sent" });
    const timeline = page.follow("timeline", ROOM);
    await turns();
    timeline.cancel();
    await turns();
    core.forget();
    // Unlike typing, sending files to a timeline that isn't open works, since it is opened just
    // for that.
    expect(await page.request("sendFiles", ROOM, [], "look")).toEqual({ kind: "Sent" });
    // There is no followRows and no leave: the timeline is opened for the send alone and closed
    // after it.
    expect(core.calls).toEqual(["session.openTimeline", "timeline.composer", "composer.sendFiles", "timeline.close"]);
  });

  it("tells why it can't be opened, to its stream and to the requests that wait", async () => {
    const { core, page } = await runSignedIn();
    core.refuses("session", "openTimeline", "NotFound");
    const timeline = page.follow("timeline", ROOM);
    // The request that waits gets the core's own error. The same request below comes after the
    // failure and finds no timeline at all.
    await expect(page.request("newestSeen", ROOM, "item")).rejects.toMatchObject({ kind: "NotFound" });
    expect(timeline.end).toMatchObject({ kind: "NotFound" });
    await expect(page.request("newestSeen", ROOM, "item")).rejects.toThrow("the timeline of !a is not open");
  });

  it("saves a file also for a reader who has left its timeline or the files while they chose its place", async () => {
    const { core, host, page, toMain } = await runSignedIn();
    page.follow("timeline", ROOM);
    page.follow("timeline", THREAD);
    await turns();
    core.forget();
    const save = { type: "saveFile" as const, path: "/tmp/a.png" };
    // The thread is open, so its timeline is used as it is, neither opened again nor closed after
    // the save.
    host.saveFile({ ...save, id: 1, source: { kind: "TimelineRow", key: THREAD, itemId: "item" } });
    await turns();
    expect(core.calls, "through the open thread").toEqual(["timeline.saveFile"]);
    core.forget();
    // Nobody follows !b, so its timeline is opened for the save and closed afterwards.
    host.saveFile({ ...save, id: 2, source: { kind: "TimelineRow", key: { roomId: "!b" }, itemId: "other" } });
    await turns();
    expect(core.calls).toEqual(["session.openTimeline", "timeline.saveFile", "timeline.close"]);
    expect(core.lastArgs("timeline", "saveFile")).toEqual(["other", "/tmp/a.png"]);
    // A file from the room's listing is saved through roomFiles, by its event and without a
    // timeline.
    host.saveFile({ ...save, id: 3, source: { kind: "RoomFile", roomId: "!a", eventId: "$e" } });
    await turns();
    expect(core.lastArgs("roomFiles", "save")).toEqual(["$e", "/tmp/a.png"]);
    // The three saves are answered with their own ids and without an error.
    const answers = toMain.filter(({ type }) => type === "fileSaved");
    expect(answers).toEqual([1, 2, 3].map((id) => ({ type: "fileSaved", id })));
  });
});
