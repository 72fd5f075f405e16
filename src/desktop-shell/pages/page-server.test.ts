/*
 * Runs `PageServer` against a made-up engine session and checks its answer to one paused request
 * at a time. `answerTo` builds a fresh server for each call, passes the request to the listener
 * that `start` registers, and gives back the first command that the server posts. Which frame
 * asks, for what type and at which address decides between serving, refusing and passing on. The
 * script folder is the one thing on disk that the servers share, and it goes after the last test.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, it } from "vitest";
import type { ProtocolLink, ProtocolParams, ProtocolRecord } from "../engine/protocol-link.ts";
import { PortRelay } from "../ports/port-relay.ts";
import { pageAddress } from "./page-address.ts";
import type { PageFile } from "./page-files.ts";
import { PageServer } from "./page-server.ts";

const PAGE = pageAddress("renderer");
/**
 * An origin with its scheme, so that the tests can put a path right behind it.
 */
const HOST = new URL(PAGE).origin;
const PLAYER = "https://player.example.org";
const REFERER = "https://talvero.invalid/";

const scriptFolder = mkdtempSync(join(tmpdir(), "talvero-pages-"));
// The server's constructor reads this file at once, so it must be there before the first
// `answerTo`.
writeFileSync(join(scriptFolder, "port-worker.js"), "worker");
afterAll(() => rmSync(scriptFolder, { recursive: true }));

/** The engine as far as a request goes: it asks, and hears what becomes of it. */
async function answerTo(
  frameId: string,
  resourceType: string,
  url: string,
  file: PageFile = { bytes: Buffer.from("file"), type: "text/plain" },
  drawing = Promise.resolve(),
) {
  let pause: (request: ProtocolRecord) => void = () => undefined;
  // A promise settles once, so only the first command that is posted counts.
  const { promise: answered, resolve } = Promise.withResolvers<readonly [method: string, params: ProtocolRecord]>();
  const browser = {
    // `start` hands over its listener here, and calling `pause` afterwards plays the engine's
    // event.
    on: (_: string, listener: typeof pause) => {
      pause = listener;
    },
    call: async () => undefined,
    post: (method: string, params: ProtocolParams) => resolve([method.replace("Fetch.", ""), params]),
  };
  const relay = new PortRelay();
  relay.newPorts();
  // Port 1 now holds bytes under id 1, which `/port/1/1/0` reads from offset 0.
  relay.toPage(1, "", [{ id: 1, bytes: Buffer.from("secret") }]);
  const server = new PageServer({ browser } as unknown as ProtocolLink, relay, {
    scriptFolder,
    players: { origins: [PLAYER], embedPath: "/embed/", referer: REFERER },
    files: async () => file,
  });
  await server.start();
  const left: string[] = [];
  // Only the frame "main" is made known. Any other id, such as "player", is a frame that the
  // server has no entry for.
  server.allow("main", { address: PAGE, leaves: (address) => left.push(address), drawing });
  // The header's name is in capitals to show that the server finds it whatever its case.
  pause({ requestId: "1", frameId, resourceType, request: { url, headers: { REFERER: PAGE, accept: "*/*" } } });
  const [method, params] = await answered;
  return { method, params, left };
}

it.each([
  ["the page loads", "main", "Document", PAGE, "fulfillRequest", "file"],
  ["the page loads its files", "main", "Script", `${HOST}/a.js`, "fulfillRequest", "file"],
  ["the page fetches a port's bytes", "main", "XHR", `${HOST}/port/1/1/0`, "fulfillRequest", "secret"],
  ["a player fetches a port's bytes", "player", "XHR", `${HOST}/port/1/1/0`, "failRequest", undefined],
  ["a player frames the page", "player", "Document", PAGE, "failRequest", undefined],
  ["the page frames a stranger", "player", "Document", "https://example.org/embed/1", "failRequest", undefined],
  ["the page goes to another file of its own", "main", "Document", `${HOST}/a.html`, "failRequest", undefined],
])("%s: %s %s %s is a %s", async (_, frame, type, url, method, body) => {
  const answer = await answerTo(frame, type, url);
  // `left` stays empty in all these cases: a refusal on the app's own host returns before
  // `leaves`, and an unknown frame has no `leaves` to call.
  expect([answer.method, answer.params.body && String(answer.params.body), answer.left]).toEqual([method, body, []]);
});

it("holds the page's script back until the page draws, but not its sheet", async () => {
  const drawing = Promise.withResolvers<void>();
  const order: string[] = [];
  const script = answerTo("main", "Script", `${HOST}/a.js`, undefined, drawing.promise).then(() =>
    order.push("script"),
  );
  // If the sheet waited for `drawing` too, this would never end, as the promise is resolved only
  // further down.
  await answerTo("main", "Stylesheet", `${HOST}/a.css`, undefined, drawing.promise);
  order.push("sheet", "frame");
  drawing.resolve();
  await script;
  expect(order).toEqual(["sheet", "frame", "script"]);
});

it("tells where the page was about to go, and lets it go nowhere", async () => {
  // The player's origin is allowed, but only for frames without an entry, so the main frame is
  // refused. The server calls `leaves` right after it posts the refusal, before the awaiting code
  // goes on, so `left` is filled by then.
  const { method, left } = await answerTo("main", "Document", `${PLAYER}/embed/1`);
  expect([method, left]).toEqual(["failRequest", [`${PLAYER}/embed/1`]]);
});

it("loads a player's page with the app as where it comes from", async () => {
  const { method, params } = await answerTo("player", "Document", `${PLAYER}/embed/1`);
  // The page's own referer is dropped and the new one comes last, behind the headers that are
  // kept.
  expect([method, params.headers]).toEqual([
    "continueRequest",
    [
      { name: "accept", value: "*/*" },
      { name: "Referer", value: REFERER },
    ],
  ]);
});

it("names the page's script and sheet before its text, and nothing of a page that has none", async () => {
  const linkOf = async (text: string): Promise<string | undefined> => {
    // The server looks for links only in a file whose type begins with `text/html`, so the default
    // file wouldn't do.
    const file = { bytes: Buffer.from(text), type: "text/html; charset=utf-8" };
    const { params } = await answerTo("main", "Document", PAGE, file);
    return params.responseHeaders.find(({ name }: { name: string }) => name === "link")?.value;
  };
  const sheet = '<link rel="preload" as="style" crossorigin href="../assets/a.css">';
  expect(await linkOf(`<script defer src="../assets/a.js"></script>${sheet}`)).toBe(
    "<../assets/a.js>;rel=preload;as=script,<../assets/a.css>;rel=preload;as=style;crossorigin",
  );
  expect(await linkOf("<p>Words</p>")).toBeUndefined();
});
