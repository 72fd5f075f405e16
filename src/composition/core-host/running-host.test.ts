/*
 * Drives the core host by its messages, from the start to the process's exit, with a scripted core
 * in place of the Matrix core and a PageEnd in place of the page. The first tests feed the message
 * queue and read what goes back to the main process and the exit codes. The later ones begin from
 * runCoreHost or runSignedIn and read the calls that the core has recorded. A core call that is
 * put on hold stays pending until the test gives its result, which fixes the order of events;
 * turns lets promise work that is already due run before a check.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { FromCoreHost, ToCoreHost } from "../../shared/core-host-messages.ts";
import { HOST_START, runCoreHost, runSignedIn, turns } from "../../testing/core-host-run.ts";
import { PageEnd } from "../../testing/page-end.ts";
import { ScriptedCoreModule } from "../../testing/scripted-core-module.ts";
import { mainProcessMessages } from "./message-queue.ts";

/** The core host's process as the main process sees it. */
function startProcess(core = new ScriptedCoreModule()) {
  // These arrays fill while the host runs, so a test can take them out once and read them later.
  const sent: FromCoreHost[] = [];
  const exits: number[] = [];
  const receive = mainProcessMessages({
    toMain: (message) => sent.push(message),
    loadCore: async () => core.module,
    startLogFiles: () => {},
    exit: async (code) => void exits.push(code),
  });
  const start = (port = new PageEnd()): Promise<void> => receive({ type: "start", ...HOST_START }, [port.port]);
  // types is a function, since the messages have to be read at the time of the check and not when
  // the process starts.
  return { core, sent, exits, receive, start, types: () => sent.map(({ type }) => type) };
}

/**
 * The main process matches an answer by its id, so the ids differ and come back in the answers
 * below.
 */
const ASKS: ToCoreHost[] = [
  { type: "saveFile", id: 1, source: { kind: "RoomFile", roomId: "!a", eventId: "$e" }, path: "/x" },
  { type: "alertReply", id: 2, roomId: "!a", eventId: "$e", markdown: "hi" },
  { type: "alertRead", id: 3, roomId: "!a" },
];

describe("the main process's messages", () => {
  it("wait for the core to open, and none is taken after the stop", async () => {
    const { core, sent, exits, receive, start, types } = startProcess();
    // While the open is held, the start can't finish and what is sent after it has to queue.
    const opened = core.holds("module", "open");
    const page = new PageEnd();
    void start(page);
    // These aren't awaited, because the core opens only further down in the test.
    for (const ask of ASKS) void receive(ask, []);
    const stopped = receive({ type: "stop" }, []);
    // This comes after the stop, so nothing in the expected messages belongs to it.
    const late = receive({ type: "port" }, []);
    await turns();
    expect(sent).toEqual([]);
    opened.gives(core.object("app"));
    await turns();
    // With the page gone, the stop has no writes of it to wait for.
    page.close();
    await Promise.all([stopped, late]);
    expect(sent[0]).toMatchObject({ type: "coreVersion", version: { product: "1.2.3" }, autoUpdates: true });
    // Sorted, because the asks run side by side and may be answered in another order. Only the
    // place of coreVersion, ahead of them, is fixed.
    expect(types().slice(1).toSorted()).toEqual([
      "alertMarkedRead",
      "alertReplied",
      "fileSaved",
      "sessionClosed",
      "stopped",
    ]);
    expect(exits).toEqual([0]);
  });

  it("are refused before the start, and a stop then ends the process at once", async () => {
    const { sent, exits, receive } = startProcess();
    // Each can be awaited here, as without a start there is no opening core to wait for.
    for (const ask of [...ASKS, { type: "stop" } as const]) await receive(ask, []);
    // An ask still gets its own type of answer with its id, so that the main process isn't left
    // waiting. The stop carries no error and exits with 0.
    const error = { kind: "Failed", message: "the core host has not started" };
    expect(sent).toEqual([
      { type: "fileSaved", id: 1, error },
      { type: "alertReplied", id: 2, error },
      { type: "alertMarkedRead", id: 3, marked: false, error },
      { type: "stopped" },
    ]);
    expect(exits).toEqual([0]);
  });

  // The last value says whether the start comes with a port. The first two cases fail inside the
  // core, at its open and at the first setting read after it.
  it.each<[string, (core: ScriptedCoreModule) => unknown, boolean]>([
    ["the core can't be opened", (core) => core.refuses("module", "open", "Store"), true],
    ["the look can't be read", (core) => core.refuses("app", "setting", "Store"), true],
    ["no port comes with the start", () => {}, false],
  ])("end the process when %s", async (_, prepare, withPort) => {
    const { core, sent, exits, receive } = startProcess();
    prepare(core);
    await receive({ type: "start", ...HOST_START }, withPort ? [new PageEnd().port] : []);
    // A stop after the failed start changes nothing: there is no "stopped" message and no second
    // exit code beside the 1.
    await receive({ type: "stop" }, []);
    expect([sent, exits]).toEqual([[], [1]]);
  });

  it("never open a core that keeps its secrets in files, but in the test mode", async () => {
    const { core, exits, receive } = startProcess();
    // The core says that it keeps test secrets while testMode: false overrides what HOST_START
    // holds, which is the one combination that is refused.
    core.gives("module", "testSecrets", true);
    await receive({ type: "start", ...HOST_START, testMode: false }, [new PageEnd().port]);
    // testSecrets is the only call, so the refusal comes before the log files are pruned and
    // before the core is opened.
    expect([core.calls, exits]).toEqual([["module.testSecrets"], [1]]);
  });
});

describe("a newly loaded page", () => {
  it("gets the current account, and no answer to what the page before it asked", async () => {
    const { core, host, page } = await runSignedIn();
    // Held, so that the old page's request is still under way when the next page takes over.
    const held = core.holds("session", "roomLink");
    const friends = page.follow("friends");
    void page.request("roomLink", "!a");
    await turns();
    const next = new PageEnd();
    host.attach(next.port);
    held.gives("link");
    await turns();
    // The old page gets neither the link nor an "end" for its friends stream, as its port is
    // closed. The core's follower must be closed all the same, or it would go on with nobody to
    // read it.
    expect([page.closed, page.received, friends.end]).toEqual([true, [], undefined]);
    expect(core.calls).toContain("session.followFriends closed");
    // The new page follows afresh and has the account's state at once, without a turn in between.
    expect(next.follow("account").items).toMatchObject([{ kind: "SignedIn" }]);
  });
});

describe("the stored session", () => {
  // Only the timers and the clock are faked. Other ways to wait, such as setImmediate, stay real.
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  });
  afterEach(() => {
    vi.useRealTimers();
  });

  // Takes the promise that the host handed to app.restore, which settles when the restore may turn
  // to the homeserver. The flag makes it readable at a given moment of the fake clock.
  const start = async () => {
    const run = await runCoreHost();
    const [isShown] = run.core.args[run.core.calls.indexOf("app.restore")] as [Promise<void>];
    let begins = false;
    void isShown.then(() => {
      begins = true;
    });
    return { ...run, begins: () => begins };
  };

  it("turns to the homeserver once the first page has had the time to draw", async () => {
    const { page, begins } = await start();
    // The 400 ms count from the page's first message and not from the start: it follows at 2000,
    // so nothing begins at 2399 and the restore goes on at 2400.
    await vi.advanceTimersByTimeAsync(2000);
    page.follow("account");
    await vi.advanceTimersByTimeAsync(399);
    expect(begins()).toBe(false);
    await vi.advanceTimersByTimeAsync(1);
    expect(begins()).toBe(true);
  });

  it("waits neither for a page that doesn't load nor for the app's end", async () => {
    const [waiting, ending] = [await start(), await start()];
    await ending.host.stop();
    // Both runs share the fake clock, which hasn't moved, so only the stop can have released the
    // second one.
    expect([waiting.begins(), ending.begins()]).toEqual([false, true]);
    // No page sends a message here, so the limit of 5000 ms from the start releases the restore.
    await vi.advanceTimersByTimeAsync(5000);
    expect(waiting.begins()).toBe(true);
  });
});

describe("the stop", () => {
  beforeEach(() => {
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  });
  afterEach(() => {
    vi.useRealTimers();
  });

  it("takes the page's held writes, waits for what is under way and closes in order", async () => {
    const { core, host, page, toMain } = await runSignedIn();
    // Makes the stop tell the page why it takes time.
    core.gives("session", "closeWaitsForBackup", true);
    const closing = page.follow("closing");
    const saving = core.holds("app", "setSetting");
    const stopped = host.stop();
    await turns();
    expect(closing.items).toEqual(["BackingUpKeys"]);
    expect(page.received.at(-1)).toEqual({ type: "finishWrites" });
    // The request comes after finishWrites and must still reach the core: that message asks for
    // just such writes.
    void page.request("setSetting", "theme", "Onyx");
    const handing = core.holds("session", "handOver");
    page.send({ type: "writesFinished" });
    await turns();
    // The page's port closes once it has said that its writes are finished, while the setting is
    // still being saved and the hand-over has begun.
    expect([page.closed, ...core.calls.slice(-2)]).toEqual([true, "app.setSetting", "session.handOver"]);
    saving.gives(undefined);
    await turns();
    // The hand-over is held too, so the finished write alone doesn't let the session close.
    expect(core.calls.at(-1)).toBe("session.handOver");
    handing.gives(undefined);
    // A second stop joins the first, so the calls below appear once.
    await Promise.all([stopped, host.stop()]);
    // Followers close before the session that they belong to, and the session before the app,
    // which must outlive it.
    expect(core.calls.slice(-8)).toEqual([
      "app.endCalls",
      "session.followState closed",
      "session.followSync closed",
      "session.followWaits closed",
      "session.keepChannelsJoined closed",
      "session.followAlerts closed",
      "session.close",
      "app.close",
    ]);
    expect(toMain.at(-1)).toEqual({ type: "sessionClosed" });
  });

  it("closes within its time while the page and the homeserver hang", async () => {
    const { core, host, page } = await runSignedIn();
    // The join is never given a result and the page never answers finishWrites, so only the stop's
    // own time limits can end it.
    core.holds("session", "joinRoom");
    void page.request("joinRoom", "#a:b");
    void host.stop();
    await vi.advanceTimersByTimeAsync(5500);
    expect(core.calls.slice(-2)).toEqual(["session.close", "app.close"]);
  });

  // The check is that the stop completes at all: the fake clock stands still, so waiting for a
  // time limit would hang the test.
  it("does not wait for a page that has not loaded yet", async () => {
    const { host } = await runSignedIn();
    await host.stop();
  });

  it("does not wait for a page that goes", async () => {
    const { host, page } = await runSignedIn();
    // Following a stream makes this a page that has loaded, which the stop would otherwise wait
    // for.
    page.follow("closing");
    const stopped = host.stop();
    await turns();
    page.close();
    await stopped;
  });

  it("waits for work that other work started", async () => {
    const { core, host, page } = await runSignedIn();
    page.follow("timeline", { roomId: "!a" });
    await turns();
    // The timeline is left only when the page's port closes, so this work begins while the stop
    // already runs. The session must stay open until it is done.
    const left = core.holds("timeline", "leave");
    const stopped = host.stop();
    await turns();
    page.send({ type: "writesFinished" });
    await turns();
    expect(core.calls.at(-1)).toBe("timeline.leave");
    left.gives(true);
    await stopped;
    expect(core.calls.indexOf("timeline.close")).toBeLessThan(core.calls.indexOf("session.close"));
  });
});

describe("old log files", () => {
  const zone = process.env.TZ;
  beforeEach(() => {
    process.env.TZ = "Europe/Berlin";
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "Date"] });
  });
  afterEach(() => {
    vi.useRealTimers();
    process.env.TZ = zone;
  });

  // The times have no offset and are read in Berlin's zone, where the clocks change on the last
  // two dates. From 00:30 to midnight are 23.5 hours, 22.5 when 02:00 jumps to 03:00, and 24.5
  // when an hour repeats.
  it.each([
    ["a common day", "2026-06-10T00:30", 23.5],
    ["the day that loses an hour", "2026-03-29T00:30", 22.5],
    ["the day that gains one", "2026-10-25T00:30", 24.5],
  ])("are deleted at the start and at the next midnight: %s", async (_, start, hours) => {
    vi.setSystemTime(new Date(start));
    // Pruning is refused throughout, to show that one failure stops neither the other calls of a
    // round nor the next round.
    const { core } = await runCoreHost(new ScriptedCoreModule().refuses("module", "pruneLogs", "Failed"));
    const pruned = (): number => core.calls.filter((call) => call === "module.pruneLogs").length;
    // One round makes four calls, so the count goes from 4 to 8 at midnight and not a millisecond
    // before.
    expect(pruned()).toBe(4);
    await vi.advanceTimersByTimeAsync(hours * 3_600_000 - 1);
    expect(pruned()).toBe(4);
    await vi.advanceTimersByTimeAsync(1);
    expect(pruned()).toBe(8);
  });
});
