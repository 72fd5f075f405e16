/*
 * Checks that the page has at most one thread list and one file listing open, a newer one taking
 * the older one's place, and that requests for the replaced room are then refused.
 */
import { describe, expect, it } from "vitest";
import { runSignedIn, turns } from "../../../testing/core-host-run.ts";

describe("the listings", () => {
  it("are one thread list at a time", async () => {
    const { page } = await runSignedIn();
    const first = page.follow("threadList", "!a");
    const second = page.follow("threadList", "!b");
    await turns();
    expect([first.end, second.end]).toEqual(["Ended", undefined]);
    await expect(page.request("loadMoreThreads", "!a")).rejects.toThrow("no thread list of !a is open");
  });

  it("are one file listing at a time, which goes with the session", async () => {
    const { core, page } = await runSignedIn();
    await page.request("openRoomFiles", "!a");
    // Leaves just the calls of the second opening to compare: the older listing closes before the
    // new one opens.
    core.forget();
    await page.request("openRoomFiles", "!b");
    expect(core.calls).toEqual(["roomFiles.close", "session.openRoomFiles"]);
    await expect(page.request("loadMoreRoomFiles", "!a")).rejects.toThrow("no file listing of !a is open");
    await page.request("closeRoomFiles", "!a");
    // The end of the session also drops the listing of !b.
    core.tells("session", "followState", { kind: "Ended", reason: "SignedOut" });
    await expect(page.request("loadMoreRoomFiles", "!b")).rejects.toThrow("no file listing of !b is open");
  });
});
