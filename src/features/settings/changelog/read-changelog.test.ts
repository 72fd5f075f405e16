/*
 * Checks the changelog parser twice: against a made-up text full of odd cases, and against the
 * changelog that is bundled with the app. The second check fails when an edit to the real file
 * breaks the form that the parser reads.
 */
import { expect, test } from "vitest";
import { bundledChangelog } from "../../../composition/renderer/changelog.ts";
import { readChangelog } from "./read-changelog.ts";

const TEXT = `# Changelog

## not a version

## 2.0.0 - 2027-03-01

No kind of change yet.
- so this is passed over

### Features

- **threads:** They open \`beside\` the room **at once:**
  - passed over, for the scope is closed
- **settings:**

  - A first change
  - A second one
- A plain one
  - passed over

### Fixes
- **sync:** Faster.

## 1.5.0 - soon

### Fixes
- Never shown

## 1.0.0 - 2027-01-01

The first release of Talvero for macOS and Linux.
`;

test("the changelog is read by its form, and what is not in it is left out", () => {
  expect(readChangelog(TEXT)).toEqual([
    {
      version: "2.0.0",
      date: "2027-03-01",
      first: false,
      groups: [
        {
          title: "Features",
          items: [
            { scope: "threads", entries: ["They open `beside` the room **at once:**"] },
            { scope: "settings", entries: ["A first change", "A second one"] },
            { scope: undefined, entries: ["A plain one"] },
          ],
        },
        { title: "Fixes", items: [{ scope: "sync", entries: ["Faster."] }] },
      ],
    },
    { version: "1.0.0", date: "2027-01-01", first: true, groups: [] },
  ]);
  // The piece before the first version heading is dropped, so a title alone leaves no versions.
  expect(readChangelog("# Changelog\n")).toEqual([]);
});

test("the app's own changelog is in that form", () => {
  const versions = readChangelog(bundledChangelog);
  // The parser drops a heading with a malformed date without a word; the count of raw headings
  // brings that to light.
  expect(versions).toHaveLength(bundledChangelog.match(/^## /gm)?.length ?? 0);
  // A version without groups must be the first release, word for word.
  expect(versions.map(({ first, groups }) => first || groups.length > 0)).not.toContain(false);
});
