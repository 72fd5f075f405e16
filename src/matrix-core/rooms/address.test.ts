/*
 * Checks which texts roomAddressOf reads as a room and what it takes from them, and that a link
 * made by linkTo leads back to its alias.
 */
import { expect, test } from "vitest";
import { documentOfMarkdown } from "../../shared/markup/reader.ts";
import { roomAddressOf } from "./address.ts";
import { linkTo } from "./links.ts";

// A via in the query replaces the server in the id, so the last row gives b.test and not a.test.
// Without one, an id that names a server yields it, and an alias yields none.
test.each([
  [" #club:talvero.test ", "#club:talvero.test", []],
  ["!abc:talvero.test", "!abc:talvero.test", ["talvero.test"]],
  ["https://matrix.to/#/!abc:talvero.test", "!abc:talvero.test", ["talvero.test"]],
  ["!31hneApxJ_1o-63DmFrpeqnkFfWppnzWso1JvH3ogLM", "!31hneApxJ_1o-63DmFrpeqnkFfWppnzWso1JvH3ogLM", []],
  ["https://matrix.to/#/%23club%3Atalvero.test", "#club:talvero.test", []],
  [
    "https://matrix.to/#/!abc:a.test/$event?via=a.test&via=b.test:8448",
    "!abc:a.test",
    ["a.test", "b.test:8448"],
    "$event",
  ],
  ["matrix:r/club:talvero.test?action=join", "#club:talvero.test", []],
  ["matrix:roomid/abc:a.test/e/event?via=b.test", "!abc:a.test", ["b.test"]],
])("%s leads to %s", (typed, target, via, eventId?: string) => {
  // To toEqual an undefined eventId equals a missing one, which suits the rows of three.
  expect(roomAddressOf(typed)).toEqual({ target, via, eventId });
});

// The last text ends in a broken percent escape: decodeURIComponent throws, and addressOf turns
// that into no address.
test.each([
  "",
  "club",
  "#club",
  "@kim:talvero.test",
  "https://matrix.to/#/@kim:talvero.test",
  "https://example.org/#/#a:b",
  "matrix:u/kim:a",
  "https://matrix.to/#/%E0%A4%A",
])("%j is no room's address", (typed) => {
  expect(() => roomAddressOf(typed)).toThrow(expect.objectContaining({ kind: "InvalidAddress" }));
});

// Left unescaped in a permalink, the second alias would break at its slash, and permalinkOf would
// read "#irc", which names no server.
test.each(["#club:talvero.test", "#irc/#a*b*~~c~~:talvero.test"])(
  "the link to %s leads there from a message too",
  (alias) => {
    const link = linkTo(alias);
    expect(roomAddressOf(link).target).toBe(alias);
    // A single text without marks shows that the stars and tildes did not become emphasis or
    // strikethrough.
    expect(documentOfMarkdown(link)).toEqual([{ type: "paragraph", line: [{ type: "text", text: link, marks: [] }] }]);
  },
);
