/*
 * Runs the content builders on small hand-made contents and compares the resulting events, with no
 * homeserver or store. Edits are built from the content before them, so one edit's `m.new_content`
 * can serve as the start of the next.
 */
import { expect, test } from "vitest";
import { EMPTY_DOCUMENT, PERMALINK_PREFIX } from "../../shared/markup/document.ts";
import { documentOfMarkdown } from "../../shared/markup/reader.ts";
import type { Content } from "../matrix-event.ts";
import { editContent, fileContent, textContent } from "./outgoing-content.ts";

const pill = (name: string): string => `[${name}](${PERMALINK_PREFIX}@${name}:x)`;

test("an edit alerts only those whom it names for the first time", () => {
  const before = { msgtype: "m.text", body: "@ann", "m.mentions": { user_ids: ["@ann:x"] } };
  // Ann is in `before`, so the outer mentions keep only Bob and the room. The inner content still
  // lists all three, because the next edit is compared with it.
  const edit = editContent("$1", before, { document: documentOfMarkdown(`${pill("ann")} ${pill("bob")} @room`) });
  expect(edit["m.mentions"]).toEqual({ user_ids: ["@bob:x"], room: true });
  expect(edit["m.new_content"]).toMatchObject({
    body: "@ann @bob @room",
    "m.mentions": { user_ids: ["@ann:x", "@bob:x"], room: true },
  });
  const next = edit["m.new_content"] as Content;
  expect(editContent("$1", next, { document: documentOfMarkdown(`@room ${pill("bob")}!`) })["m.mentions"]).toEqual({});
});

test.each([
  ["the sea", "the sea"],
  ["", "sea.png"],
])("a file keeps its name when its caption becomes %j", (caption, body) => {
  const named = { msgtype: "m.image", url: "mxc://x/1", body: "old words", filename: "sea.png" };
  // Without `filename`, the name is taken from `body` because a `url` is present. An empty caption
  // then puts that name back into `body`.
  const older = { msgtype: "m.image", url: "mxc://x/1", body: "sea.png" };
  for (const before of [named, older]) {
    const { "m.new_content": next } = editContent("$1", before, { document: documentOfMarkdown(caption) });
    expect(next).toMatchObject({ body, filename: "sea.png" });
  }
});

test.each([
  ["image/png", { width: 4, height: 3 }, "m.image"],
  ["image/heic", {}, "m.file"],
  ["video/mp4", {}, "m.video"],
  ["", {}, "m.file"],
])("a file of the type %j that tells %o goes as %s", (mimeType, size, msgtype) => {
  const file = { bytes: new Uint8Array(2), name: "sea", mimeType, ...size };
  expect(fileContent(file, { document: EMPTY_DOCUMENT }, {})).toMatchObject({
    msgtype,
    filename: "sea",
    info: { size: 2 },
  });
});

test("whatever could be sent can be edited: the edit holds its text once", () => {
  const text = "**word** ".repeat(2000);
  const saying = { document: documentOfMarkdown(text) };
  const before = textContent(saying, {}) ?? {};
  const length = (content: Content) => JSON.stringify(content).length;
  // The new content stands in full once; outside it, the body repeats at most 1000 characters.
  // That leaves 500 for the relation and other fields, while a second copy of 2000 words would
  // exceed the limit.
  expect(length(editContent("$1", before, saying))).toBeLessThan(length(before) + 1500);
});
