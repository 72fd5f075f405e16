/*
 * Checks the texts derived from a message and the layout of its blocks. The first half covers the
 * one line, what follows it, the row's name and the upload share; the second covers nesting of
 * quotations, indents of lists and large emoji. Cases are built by spreading changes over one bare
 * message, so each row of a table shows only what matters to it.
 */
import { describe, expect, test } from "vitest";
import type { RichBlock, TextRun } from "../../../shared/core-port/messages.ts";
import { textBlock, textRun } from "../../../testing/messages.ts";
import { laterText, oneLineText, rowLabel, uploadShare } from "./message-item.ts";
import { blockIndent, DEEPEST_LEVEL, isJumboMessage, type TextPart, textParts } from "./text-parts.ts";

/**
 * The depth counts the quotations round the paragraph; 0 stands outside any.
 */
const paragraph = (runs: readonly TextRun[], quoteDepth = 0): RichBlock => textBlock(runs, { quoteDepth });

const media = { kind: "Image", filename: "cat.png" } as const;
const message = { kind: "Message", body: "", rich: [], senderName: "Ada" } as const;

test.each([
  ["a deleted message", { ...message, kind: "Redacted", body: "secret" }, "Message deleted."],
  ["a sticker", { ...message, body: "wave", media: { ...media, kind: "Sticker" } }, "wave"],
  ["a picture without words", { ...message, media }, "cat.png"],
  ["several lines", { ...message, body: "one\ntwo" }, "one"],
  ["a system row", { ...message, kind: "System", body: "x" }, ""],
  [
    "spoilers",
    {
      ...message,
      body: "It was the butler!\nYes",
      rich: [
        paragraph([
          textRun("It was "),
          textRun("the ", { spoiler: true }),
          textRun("butler", { spoiler: true, bold: true }),
          textRun("!"),
        ]),
        paragraph([textRun("Yes")]),
      ],
    },
    "It was Spoiler!",
  ],
] as const)("%s in one line", (_, item, line) => {
  // In the spoiler case two covered runs stand side by side and differ only in style; they become
  // one word, not two.
  expect(oneLineText(item)).toBe(line);
});

test("what follows the one line has no word of a spoiler either", () => {
  const rich = [paragraph([textRun("Well")]), paragraph([textRun("the butler", { spoiler: true }), textRun("!")])];
  // The first line, "Well", is cut off by its length from the covered text, and the line break
  // left in front is trimmed.
  expect(laterText({ ...message, body: "Well\nthe butler!", rich })).toBe("Spoiler!");
  expect(laterText({ ...message, kind: "Redacted", body: "one\ntwo" })).toBe("");
});

test("a row is named by sender, text and time, without what is missing", () => {
  // Months count from 0, so this is a March afternoon. The message is from the same day, hence
  // "Today".
  const now = new Date(2026, 2, 5, 15).getTime();
  expect(rowLabel({ ...message, media, timestampMs: new Date(2026, 2, 5, 14, 5).getTime() }, now)).toBe(
    "Ada, cat.png, Today at 14:05",
  );
  expect(rowLabel(message, now)).toBe("Ada");
});

test.each([
  ["Sending", 140, 100],
  ["Sending", -5, 0],
  ["Sent", 40, undefined],
] as const)("the upload of a message that is %s at %i", (sendState, uploadPercent, share) => {
  // A share outside 0 to 100 is brought to the nearer end, and a message already sent has none,
  // whatever its number says.
  expect(uploadShare({ sendState, uploadPercent })).toBe(share);
});

describe("quotations", () => {
  // Writes a quotation as a nested list and a block as its index. Depths 0, 2, 1 give [0, [[1],
  // 2]]: the step to 2 opens two quotations at once, and the step back to 1 closes only the inner
  // one.
  const shapeOf = (parts: readonly TextPart[]): unknown[] =>
    parts.map((part) => (part.kind === "Quote" ? shapeOf(part.parts) : part.index));

  test.each([
    [
      [0, 1, 2, 1, 0],
      [0, [1, [2], 3], 4],
    ],
    [[1, 1], [[0, 1]]],
    [
      [0, 2, 1],
      [0, [[1], 2]],
    ],
  ])("blocks at depths %j", (depths, shape) => {
    expect(shapeOf(textParts(depths.map((depth) => paragraph([textRun("x")], depth))))).toEqual(shape);
  });

  test("end at a depth that can be drawn, and keep every block", () => {
    let parts = textParts([paragraph([textRun("a")], 5000), paragraph([textRun("b")], 100_000)]);
    let depth = 0;
    // Goes down through the first part and counts the quotations. Both blocks must end up side by
    // side in the innermost, although their depths differ.
    for (; parts[0]?.kind === "Quote"; depth++) parts = parts[0].parts;
    expect([depth, parts.length]).toEqual([DEEPEST_LEVEL, 2]);
  });

  test.each([
    [1, 0, 0],
    [3, 0, 32],
    [80, 0, 160],
    [80, 7, 48],
    [80, 80, 0],
  ])("a list of depth %i in %i quotations stands in by %i pixels", (depth, quoteDepth, indent) => {
    // By these rows a level beyond the first adds 16 pixels, up to 160, and each quotation uses up
    // 16 of those: with 7 of them 160 - 112 = 48 are left, with 80 none.
    expect(blockIndent({ depth, quoteDepth })).toBe(indent);
  });
});

test.each([
  ["alone", [paragraph([textRun("👍"), textRun(" 👍")])], true],
  ["bold", [paragraph([textRun("👍", { bold: true })])], false],
  ["as a link", [paragraph([textRun("👍", { link: "https://a.example" })])], false],
  ["quoted", [paragraph([textRun("👍")], 1)], false],
  ["in two blocks", [paragraph([textRun("👍")]), paragraph([textRun("👍")])], false],
])("emoji %s are drawn large: %s", (_, blocks, expected) => {
  // Several runs may share the emoji, but they must be unstyled and stand in a single block
  // outside quotations.
  expect(isJumboMessage(blocks)).toBe(expected);
});
