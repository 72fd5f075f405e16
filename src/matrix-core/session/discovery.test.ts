/*
 * Runs `findHomeserver` against a stubbed `fetch` and checks which address it gives or with which
 * kind of error it fails. Each case hands `web` a table of addresses and their answers, and
 * `found` turns a failure into its `kind`, so that both outcomes compare as one string.
 */
import { afterEach, expect, test, vi } from "vitest";
import { findHomeserver } from "./discovery.ts";

afterEach(() => vi.unstubAllGlobals());

const WELL_KNOWN = "https://example.org/.well-known/matrix/client";
const versions = { versions: ["v1.11"] };
const pointsTo = (base_url: unknown) => ({ "m.homeserver": { base_url } });

/** A web in which only these addresses answer: with a record, a page's text or a status. */
function web(answers: Readonly<Record<string, object | string | number>>): void {
  vi.stubGlobal("fetch", async (address: string) => {
    const answer = answers[address];
    // An address outside the table throws as `fetch` does without a connection, with the code in
    // `cause`, where the code under test looks for it.
    if (answer === undefined) throw new TypeError("fetch failed", { cause: { code: "CERT_HAS_EXPIRED" } });
    if (typeof answer === "number") return new Response("", { status: answer });
    return new Response(typeof answer === "string" ? answer : JSON.stringify(answer));
  });
}

const found = (named: string): Promise<string> => findHomeserver(named).catch(({ kind }) => kind);

test.each<[string, Record<string, object | string | number>, string]>([
  [
    "names the homeserver",
    {
      [WELL_KNOWN]: pointsTo("https://chat.example.org/"),
      "https://chat.example.org/_matrix/client/versions": versions,
    },
    "https://chat.example.org",
  ],
  [
    "has no such page",
    { [WELL_KNOWN]: 404, "https://example.org/_matrix/client/versions": versions },
    "https://example.org",
  ],
  [
    "has an expired certificate there only",
    { "https://example.org/_matrix/client/versions": versions },
    "https://example.org",
  ],
  ["names a homeserver that has gone", { [WELL_KNOWN]: pointsTo("https://old.example.org") }, "Network"],
  [
    "names another kind of server",
    { [WELL_KNOWN]: pointsTo("https://www.example.org"), "https://www.example.org/_matrix/client/versions": "<html>" },
    "Discovery",
  ],
  ["answers everything with its front page", { [WELL_KNOWN]: "<html>" }, "Discovery"],
  ["names no web address", { [WELL_KNOWN]: pointsTo("file:///etc/passwd") }, "Discovery"],
])("finds the homeserver of a site that %s", async (_, answers, expected) => {
  web(answers);
  // The spaces are trimmed away, and as the name has neither scheme nor port, the site's own page
  // is asked first.
  expect(await found(" example.org ")).toBe(expected);
});
