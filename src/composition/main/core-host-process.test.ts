/*
 * Drives CoreHostProcess without a real process, then checks openInBrowser with a made-up opener.
 * The child handed to the link is a set of plain functions: what the link posts is recorded, and
 * the test plays the child's messages and its exit by hand. A test thus acts on one side of the
 * link and looks at the other, through its promises, its listeners or the recorded posts. The
 * first recorded post is the "start" from the constructor, so tests of later messages skip it.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import type { ChildProgram, PortPair } from "../../desktop-shell/interface.ts";
import type { FromCoreHost, StartLook, ToCoreHost } from "../../shared/core-host-messages.ts";
import { HOST_START } from "../../testing/core-host-run.ts";
import { openInBrowser } from "./browser-opener.ts";
import { CoreHostProcess } from "./core-host-process.ts";

const GONE = { kind: "Failed", message: "the core host has stopped" };

/** The link over a process that the test plays. */
function startLink() {
  const posted: { readonly message: ToCoreHost; readonly ports: readonly number[] }[] = [];
  let killed = false;
  // Both stay empty until the link's constructor registers its listeners through onMessage and
  // onExit, which then take their place.
  let tell: (message: FromCoreHost) => void = () => {};
  let exit: (code: number) => void = () => {};
  const child: ChildProgram = {
    post: (message, ports = []) =>
      posted.push({ message: message as ToCoreHost, ports: ports.map(({ port }) => port) }),
    onMessage: (listener) => {
      tell = listener;
      return () => {};
    },
    onExit: (listener) => {
      exit = listener;
      return () => {};
    },
    kill: () => {
      killed = true;
    },
  };
  // Both ends of a pair carry the same number, so a post can be matched with the page's end that
  // was handed out. The constructor takes pair 1 for "start", and the next load gets pair 2.
  let port = 0;
  const newPorts = (): PortPair => {
    port += 1;
    return { page: { port, side: "Page" }, child: { port, side: "Child" } };
  };
  const link = new CoreHostProcess(child, newPorts, HOST_START);
  return {
    link,
    posted,
    // Wrapped so that the variable is read at the call. The bare value would be handed over as it
    // is now, and a later change of listener would be missed.
    tell: (message: FromCoreHost) => tell(message),
    exit: (code: number) => exit(code),
    wasKilled: () => killed,
  };
}

describe("the core host process", () => {
  it("gets the first page's port with its start, and a new one for every later load", () => {
    const { link, posted } = startLink();
    expect([link.portForPage().port, link.portForPage().port]).toEqual([1, 2]);
    expect(posted).toEqual([
      { message: { type: "start", ...HOST_START }, ports: [1] },
      { message: { type: "port" }, ports: [2] },
    ]);
  });

  it("hands out what stands in for the page to the first one only, however late it comes", () => {
    const [quick, slow] = [startLink(), startLink()];
    quick.tell({ type: "standIn", standIn: "left" });
    expect([quick.link.takeStandIn(), quick.link.takeStandIn()]).toEqual(["left", undefined]);
    expect(slow.link.takeStandIn()).toBe(undefined);
    slow.tell({ type: "standIn", standIn: "left" });
    expect(slow.link.takeStandIn()).toBe(undefined);
  });

  it("tells that the core is open, also one who listens only then", async () => {
    const { link, tell } = startLink();
    const ready = { version: { product: "1", sdkCommit: "2" }, autoUpdates: true, startLook: {} as StartLook };
    tell({ type: "coreVersion", ...ready });
    // The message came before anyone listened. The link keeps it in a promise, so a late listener
    // is still called, and without the message's type.
    expect(await new Promise((told) => link.onCoreVersion(told))).toEqual(ready);
  });

  it("settles each ask by its own answer, in any order", async () => {
    const { link, posted, tell } = startLink();
    const save = link.saveFile({ kind: "RoomFile", roomId: "!a", eventId: "$e" }, "/x");
    const reply = link.replyToAlert("!a", "$e", "hi");
    const read = link.markAlertRead("!a");
    // Ids start at 1 and rise by one with each ask, in the order of the calls. The answers below
    // come back as 3, 2, 1.
    expect(posted.slice(1).map(({ message }) => "id" in message && message.id)).toEqual([1, 2, 3]);
    tell({ type: "alertMarkedRead", id: 3, marked: false });
    tell({ type: "alertReplied", id: 2, error: { kind: "Network", message: "down" } });
    // Nobody waits under id 9, so this answer settles nothing and must not throw.
    tell({ type: "fileSaved", id: 9 });
    tell({ type: "fileSaved", id: 1 });
    expect(await read).toBe(false);
    await expect(reply).rejects.toMatchObject({ kind: "Network", message: "down" });
    await save;
  });

  it("fails what waits when it ends, and every later ask", async () => {
    const { link, exit } = startLink();
    const codes: number[] = [];
    link.onExit((code) => codes.push(code));
    const waiting = link.markAlertRead("!a");
    exit(1);
    // The exit rejects what is waiting, while the ask after it is refused before it is posted.
    await expect(waiting).rejects.toMatchObject(GONE);
    await expect(link.markAlertRead("!a")).rejects.toMatchObject(GONE);
    expect(codes).toEqual([1]);
  });

  describe("at its stop", () => {
    beforeEach(() => {
      vi.useFakeTimers();
    });
    afterEach(() => {
      vi.useRealTimers();
    });

    it("is told once and refuses new asks", async () => {
      const { link, posted, exit, wasKilled } = startLink();
      // Both calls share one run, which posts "stop" at once, before its first wait. From then on
      // asks are refused, though the process hasn't exited yet.
      const stops = [link.stop(), link.stop()];
      await expect(link.markAlertRead("!a")).rejects.toMatchObject(GONE);
      exit(0);
      await Promise.all(stops);
      // Goes past the time limit to show that a process which exited in time isn't killed
      // afterwards.
      await vi.advanceTimersByTimeAsync(10_000);
      expect(posted.slice(1)).toEqual([{ message: { type: "stop" }, ports: [] }]);
      expect(wasKilled()).toBe(false);
    });

    it("is ended after 10 s", async () => {
      const { link, wasKilled } = startLink();
      const stopped = link.stop();
      // One millisecond short of the limit the process must still live; the next one ends it.
      await vi.advanceTimersByTimeAsync(9_999);
      expect(wasKilled()).toBe(false);
      await vi.advanceTimersByTimeAsync(1);
      await stopped;
      expect(wasKilled()).toBe(true);
    });
  });
});

describe("the system's browser", () => {
  it.each([
    ["https://example.org/a", true],
    [" https://example.org/a\n", true],
    ["ftp://example.org", false],
    ["file:///etc/passwd", false],
    ["no address", false],
  ])("opens web addresses only: %s", async (url, opens) => {
    const opened: string[] = [];
    expect(await openInBrowser(url, async (address) => void opened.push(address))).toBe(opens);
    // The opener gets the parsed address, so the spaces and the line break around the second one
    // are gone. For a refused address it must not be called at all.
    expect(opened).toEqual(opens ? ["https://example.org/a"] : []);
  });

  it("tells when it could not be opened", async () => {
    expect(await openInBrowser("https://example.org", () => Promise.reject(new Error("none")))).toBe(false);
  });
});
