/*
 * Runs a signed-in core host against a scripted core and checks what becomes of an open rail or
 * listing when something changes under it: the placement, a second listing, the end of the
 * session. Rails are judged by the last placement given to followRail, listings by the calls made
 * and by what is refused afterwards.
 */
import { describe, expect, it } from "vitest";
import { runSignedIn, turns } from "../../../testing/core-host-run.ts";

describe("the rail", () => {
  it("follows the default when the kept placement can't be read", async () => {
    const { core, page } = await runSignedIn();
    core.refuses("app", "setting", "Store");
    page.follow("rail");
    await turns();
    expect(core.lastArgs("session", "followRail")?.[0]).toBe("Server");
  });

  // After a "Store" failure the choice is merely not kept, so the rail still moves to HomeSection;
  // after InvalidSetting it stays on Server. The request rejects in both cases.
  it.each([
    ["Store", "HomeSection"],
    ["InvalidSetting", "Server"],
  ])("after a choice that fails with %s follows %s", async (kind, expected) => {
    const { core, page } = await runSignedIn();
    const rail = page.follow("rail");
    await turns();
    core.refuses("app", "setSetting", kind);
    await expect(page.request("setSetting", "roomsPlacement", "HomeSection")).rejects.toMatchObject({ kind });
    expect(core.lastArgs("session", "followRail")?.[0]).toBe(expected);
    expect(rail.end).toBeUndefined();
  });

  it("follows what was chosen while the kept placement was read", async () => {
    const { core, page } = await runSignedIn();
    // Holds the read open so that the choice arrives first; the late "Server" must not replace it.
    const kept = core.holds("app", "setting");
    page.follow("rail");
    await page.request("setSetting", "roomsPlacement", "DirectMessages");
    kept.gives("Server");
    await turns();
    expect(core.lastArgs("session", "followRail")?.[0]).toBe("DirectMessages");
  });

  it("ends when it can't be followed again", async () => {
    const { core, page } = await runSignedIn();
    const rail = page.follow("rail");
    await turns();
    core.refuses("session", "followRail", "Failed");
    // The choice itself succeeds; just the rail ends, as the refused followRail leaves it nothing
    // to follow.
    await page.request("setSetting", "roomsPlacement", "HomeSection");
    expect(rail.end).toBe("Ended");
  });
});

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
    core.forget();
    await page.request("openRoomFiles", "!b");
    expect(core.calls).toEqual(["roomFiles.close", "session.openRoomFiles"]);
    await expect(page.request("loadMoreRoomFiles", "!a")).rejects.toThrow("no file listing of !a is open");
    // By now !b is open, so closing !a leaves it alone.
    await page.request("closeRoomFiles", "!a");
    core.tells("session", "followState", { kind: "Ended", reason: "SignedOut" });
    await expect(page.request("loadMoreRoomFiles", "!b")).rejects.toThrow("no file listing of !b is open");
  });
});
