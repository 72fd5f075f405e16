/*
 * Runs findHomeserver against a made-up web and compares what it gives with an expected address or
 * failure. Each case first puts a table of addresses in place of the global fetch, then passes in
 * what a reader may type. An address that the table lacks fails like an unknown host, so a case
 * must list whatever is to answer. The cases cover what a site announces, the ways to write a
 * name, and a homeserver without encryption.
 */
import { afterEach, expect, test, vi } from "vitest";
import { findHomeserver } from "./discovery.ts";

afterEach(() => vi.unstubAllGlobals());

const WELL_KNOWN = "https://example.org/.well-known/matrix/client";
const versions = { versions: ["v1.11"] };
const pointsTo = (base_url: unknown) => ({ "m.homeserver": { base_url } });

/**
 * A web in which only these addresses answer: with a record, a page's text, a status or another address, and one where
 * nobody speaks.
 */
function web(answers: Readonly<Record<string, object | string | number>>): void {
  vi.stubGlobal("fetch", async (address: string): Promise<Response> => {
    const answer = answers[address];
    // A redirect is played by looking its target up in the same table. A Response made by hand has
    // an empty url and says it was not redirected, so both are set here: checkHomeserver reads
    // them to learn where the homeserver has moved.
    if (typeof answer === "string" && answer.startsWith("http")) {
      return Object.defineProperties(await fetch(answer), { url: { value: answer }, redirected: { value: true } });
    }
    // checkHomeserver looks for this code in the cause to tell "Discovery" from "Network".
    if (answer === undefined) throw new TypeError("fetch failed", { cause: { code: "ENOTFOUND" } });
    // Has to come before the last line, which would send these words as a page. The request's
    // signal is not heeded here, so this promise stays open for good.
    if (answer === "nobody speaks") return new Promise(() => undefined);
    if (typeof answer === "number") return new Response("", { status: answer });
    return new Response(typeof answer === "string" ? answer : JSON.stringify(answer));
  });
}

const at = (address: string) => `${address}/_matrix/client/versions`;
/**
 * A failure becomes "kind: message", so that one string comparison serves both outcomes.
 */
const found = (named: string): Promise<string> =>
  findHomeserver(named).catch(({ kind, message }) => `${kind}: ${message}`);

test.each<[site: string, named: string, answers: Record<string, object | string | number>, expected: string]>([
  [
    "names the homeserver",
    " Example.org ",
    { [WELL_KNOWN]: pointsTo("https://chat.example.org/"), [at("https://chat.example.org")]: versions },
    "https://chat.example.org",
  ],
  [
    "names the homeserver, and is named by its address",
    "https://example.org/",
    { [WELL_KNOWN]: pointsTo("https://chat.example.org/"), [at("https://chat.example.org")]: versions },
    "https://chat.example.org",
  ],
  [
    "has no such page",
    "example.org",
    { [WELL_KNOWN]: 404, [at("https://example.org")]: versions },
    "https://example.org",
  ],
  ["can't be reached", "example.org", { [at("https://example.org")]: versions }, "https://example.org"],
  [
    "answers everything with its front page",
    "example.org",
    {
      [WELL_KNOWN]: "<html>",
      [at("https://example.org")]: "<html>",
      [at("https://matrix.example.org")]: versions,
    },
    "https://matrix.example.org",
  ],
  [
    "knows of no homeserver",
    "example.org",
    { [WELL_KNOWN]: "<html>", [at("https://example.org")]: "<html>" },
    "Discovery: Talvero asked example.org, matrix.example.org, example.org:8448.",
  ],
  [
    "names another kind of server",
    "example.org",
    { [WELL_KNOWN]: pointsTo("https://www.example.org"), [at("https://www.example.org")]: "<html>" },
    "Discovery: Talvero asked www.example.org.",
  ],
  [
    "names no web address",
    "example.org",
    { [WELL_KNOWN]: pointsTo("file:///etc/passwd") },
    "Discovery: Talvero asked example.org.",
  ],
])("finds the homeserver of a site that %s", async (_, named, answers, expected) => {
  web(answers);
  expect(await found(named)).toBe(expected);
});

const PLAIN = 'Unencrypted: To use it all the same, write "http://plain.org".';
const NO_NAME = "InvalidServerName: this is neither a server name nor a homeserver's address";

test.each([
  ["Example.ORG.", "https://example.org"],
  ["https : // example.org/", "https://example.org"],
  ["https//example.org", "https://example.org"],
  ["www.example.org", "https://example.org"],
  ["https://example.org/login?next=#/welcome", "https://example.org"],
  ["https://example.org/_matrix/client/versions", "https://example.org"],
  ["@ada:example.org", "https://example.org"],
  ["ada@example.org", "https://example.org"],
  ["https://matrix.to/#/%40ada%3Aexample.org", "https://example.org"],
  ["müller.example", "https://xn--mller-kva.example"],
  ["::1", "https://[::1]"],
  ["[::1]:8448", "https://[::1]:8448"],
  ["http://example.org", "https://example.org"],
  ["moved.org", "https://example.org"],
  ["plain.org", PLAIN],
  ["#club:example.org", "RoomAddress: this is a room's address"],
  ["https://matrix.to/#/#club:example.org", "RoomAddress: this is a room's address"],
  ["my server", NO_NAME],
  ["ftp://example.org", NO_NAME],
  ["example.org:80080", NO_NAME],
  ["https://", NO_NAME],
  [`${"a".repeat(400)}.org`, NO_NAME],
])("knows what is meant by %s", async (named, expected) => {
  const homes = ["https://example.org", "https://xn--mller-kva.example", "https://[::1]", "https://[::1]:8448"];
  web({
    ...Object.fromEntries(homes.map((home) => [at(home), versions])),
    [at("http://example.org")]: at("https://example.org"),
    [at("https://moved.org")]: at("https://example.org"),
    [at("https://plain.org")]: at("http://plain.org"),
    [at("http://plain.org")]: versions,
  });
  expect(await found(named)).toBe(expected);
});

test("says of a homeserver without encryption how to use it, and soon, though it leaves others without an answer", async () => {
  const server = "192.168.1.20:8008";
  web({ [at(`https://${server}`)]: "nobody speaks", [at(`http://${server}`)]: versions });
  const began = performance.now();
  expect(await found(server)).toBe(`Unencrypted: To use it all the same, write "http://${server}".`);
  // The plain address answers at once and the encrypted one gets 3 seconds more, so the failure
  // comes well before the 20 seconds that a request may take.
  expect(performance.now() - began).toBeLessThan(15_000);
  expect(await found(`http://${server}`)).toBe(`http://${server}`);
});
