/*
 * Checks how the page's streams open and end, against a scripted core. The list of session streams
 * is taken from STREAMS, so a newly added one is covered without a change here, unless it needs
 * arguments of its own.
 */
import { describe, expect, it } from "vitest";
import { STREAMS, type StreamName } from "../../../shared/core-port/streams.ts";
import { runCoreHost, runSignedIn, turns } from "../../../testing/core-host-run.ts";

/**
 * A stream that isn't named here is followed with the room id "!a".
 */
const ARGS: Partial<Record<StreamName, readonly unknown[]>> = {
  timeline: [{ roomId: "!a" }],
  verification: [{ kind: "Request" }],
};
const sessionStreams = (Object.keys(STREAMS) as StreamName[]).filter((name) => STREAMS[name] === "session");

describe("the streams of the core port", () => {
  it("are all followed in the core, and end with the session that they live in", async () => {
    const { core, page } = await runSignedIn();
    const closing = page.follow("closing");
    const account = page.follow("account");
    const followed = [];
    for (const name of sessionStreams) {
      // Clears the record, so that the last call below belongs to this stream and not to the one
      // before.
      core.forget();
      followed.push(page.follow(name, ...((ARGS[name] ?? ["!a"]) as never)));
      await turns();
      expect(core.calls.at(-1), name).toMatch(/\.follow/);
    }
    core.tells("session", "followState", { kind: "Ended", reason: "SignedOut" });
    expect(followed.map(({ end }) => end)).toEqual(sessionStreams.map(() => "Ended"));
    // These two belong to the port, so they outlive the session.
    expect([closing.end, account.end]).toEqual([undefined, undefined]);
  });

  it("are refused while nobody is signed in", async () => {
    const { page } = await runCoreHost();
    // No arguments are needed, as the refusal comes before they are read.
    const followed = sessionStreams.map((name) => page.follow(name, ...([] as never)));
    for (const { end } of followed) expect(end).toEqual({ kind: "Failed", message: "no session is signed in" });
  });

  it("close what a cancelled one opens late, and send nothing of it", async () => {
    const { core, page } = await runSignedIn();
    const opened = core.holds("session", "openThreadList");
    const threads = page.follow("threadList", "!a");
    // Cancelled while the core still opens the list, so there is no follower yet that could be
    // closed.
    threads.cancel();
    opened.gives(core.object("threadList"));
    await turns();
    // Rows that come after the cancel must not reach the page.
    core.tells("threadList", "followThreads", []);
    expect([threads.items, threads.end]).toEqual([[], undefined]);
    expect(core.calls.at(-1)).toBe("threadList.close");
  });
});
