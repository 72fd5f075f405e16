/*
 * Sends the page's requests through a running core host and checks which core operation each one
 * reaches, or that it is refused. The names come from the REQUESTS table itself, so a request
 * added there is tried here too, with default arguments unless ARGS has some for it. The narrower
 * tests look at the arguments as the core gets them and at how bytes are answered.
 */
import { describe, expect, it } from "vitest";
import { ACCOUNT } from "../../../shared/core-port/app-requests.ts";
import { REQUESTS, type RequestName } from "../../../shared/core-port/requests.ts";
import { ACTING, COMPOSER, MESSAGE_CONTENT, TIMELINE } from "../../../shared/core-port/timeline-requests.ts";
import { defaultLookSettings } from "../../../shared/look/look-settings.ts";
import { runCoreHost, runSignedIn, turns } from "../../../testing/core-host-run.ts";

const KEY = { roomId: "!a" };
const GIF = { slug: "wave", title: "Wave", files: [] };
const names = Object.keys(REQUESTS) as RequestName[];

/** Arguments for the requests whose answer depends on them. */
const ARGS: Partial<Record<string, readonly unknown[]>> = {
  setting: ["theme"],
  setGifFavourite: [GIF, true],
  lookSheet: [{ settings: defaultLookSettings(), saturateCustomColours: true, colours: "Written" }],
  startPoll: [KEY, { question: "?", answers: [], allowsMultiple: false, duration: "ThreeDays" }],
};
/**
 * Whether the first argument is a timeline key rather than a room id. Those in MESSAGE_CONTENT
 * take one unless their name starts with "poll".
 */
const takesKey = (name: RequestName): boolean =>
  name === "sendGif" ||
  [TIMELINE, COMPOSER, ACTING].some((family) => name in family) ||
  (name in MESSAGE_CONTENT && !name.startsWith("poll"));
/** A timeline is only ever open within a session. */
const needsSession = (name: RequestName): boolean =>
  REQUESTS[name].startsWith("session") || REQUESTS[name] === "core host, in session";

describe("the requests of the core port", () => {
  it("are all answered, in a session with its timeline and listings open", async () => {
    const { core, page } = await runSignedIn();
    core.gives("reset", "confirmation", { kind: "None" });
    page.follow("timeline", KEY);
    page.follow("threadList", "!a");
    page.follow("verification", { kind: "Request" });
    await turns();
    await page.request("openRoomFiles", "!a");

    // Last come what ends the listing and the reset that others need; signing in and out has tests of its own.
    const last: RequestName[] = ["cancelIdentityReset", "closeRoomFiles"];
    const asked = names.filter((name) => !(name in ACCOUNT) && !last.includes(name));
    for (const name of [...asked, ...last]) {
      const args = ARGS[name] ?? (takesKey(name) ? [KEY, "item"] : ["!a", "x"]);
      await page.ask(name, args);
      // A route such as "session, nothing" is cut to "session", the prefix under which the core's
      // calls are recorded. Both "core host" routes are skipped, since their code need not call an
      // operation of the same name.
      const [receiver = ""] = REQUESTS[name].split(", ");
      if (receiver !== "core host") expect(core.calls).toContain(`${receiver}.${name}`);
    }
    // The one extra answer is that of openRoomFiles, requested before the loop.
    expect(page.received.filter(({ type }) => type === "answer")).toHaveLength(asked.length + last.length + 1);
  });

  it("are refused while nobody is signed in, where they need a session, before the core hears of them", async () => {
    const { core, page } = await runCoreHost();
    // Clears the calls made while starting, so that the empty list below proves the refusals came
    // first.
    core.forget();
    for (const name of names.filter(needsSession)) {
      await expect(page.ask(name), name).rejects.toMatchObject({ kind: "Failed", message: "no session is signed in" });
    }
    expect(core.calls).toEqual([]);
  });

  // Objects inherit "constructor" and "__proto__", so a plain lookup in the table would find them;
  // only its own keys count as requests.
  it.each(["nothing", "constructor", "__proto__", "close", "restore"])("are no others: %s", async (name) => {
    const { page } = await runSignedIn();
    await expect(page.ask(name)).rejects.toMatchObject({
      kind: "Failed",
      message: "the core host has no such method",
    });
  });

  // Each row gives the page's method and arguments, then the receiver, operation and arguments
  // expected in the core. For the poll, ThreeDays becomes 72 × 3,600,000 = 259,200,000 ms.
  it.each([
    ["a session's", "kick", ["!a", "@bo", undefined], "session", "kick", ["!a", "@bo", undefined]],
    ["a timeline's, without its key", "voteInPoll", [KEY, "item", ["1"]], "timeline", "voteInPoll", ["item", ["1"]]],
    ["a composer's, without its key", "react", [KEY, "item", "👍"], "composer", "react", ["item", "👍"]],
    ["another name in the core", "retrySend", [KEY, "item"], "composer", "retry", ["item"]],
    ["a poll's time", "startPoll", ARGS.startPoll, "timeline", "startPoll", ["?", [], false, 259_200_000]],
    ["a setting", "setSetting", ["theme", "Onyx"], "app", "setSetting", ["theme", "Onyx"]],
  ] as const)("reach the core with its arguments: %s", async (_, method, args, on, operation, given) => {
    const { core, page } = await runSignedIn();
    page.follow("timeline", KEY);
    await page.ask(method, args);
    expect(core.lastArgs(on, operation as never)).toEqual(given);
  });

  it("answer bytes without the rest of the buffer that they come from", async () => {
    const { core, page } = await runSignedIn();
    // A view of 3 bytes at offset 10 in a buffer of 1000; the answer must come with a buffer of
    // just 3.
    core.gives("session", "avatar", Buffer.from(new ArrayBuffer(1000), 10, 3));
    const bytes = await page.request("avatar", "mxc://a/b", 32);
    expect([bytes.byteLength, bytes.buffer.byteLength]).toEqual([3, 3]);
  });
});
