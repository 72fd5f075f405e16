/*
 * Checks how a question is measured and which drafts count as complete, at the edges of both
 * limits.
 */
import { expect, test } from "vitest";
import { isCompletePoll, pollDraftOperations } from "./poll-limits.ts";

// The second is 3: a joined emoji, a blank and a letter. The third passes the 3000 counted one by
// one: 3000 + 60000 - 3000.
test.each([
  ["  When? ", 5],
  ["👩‍👩‍👧 é", 3],
  ["=".repeat(60_000), 60_000],
])("a question's length is that of what people see of it: %j", async (question, length) => {
  expect(await pollDraftOperations.pollQuestionLength(question)).toBe(length);
});

const answers = (count: number) => Array.from({ length: count }, (_, index) => `${index}`);
test.each([
  ["two answers and some left empty", "?", ["a", " ", "b", ""], true],
  ["one answer", "?", ["a", " "], false],
  ["eleven answers", "?", answers(11), false],
  ["no question", " ", answers(2), false],
  ["a question of 301 characters", "?".repeat(301), answers(2), false],
  ["a question of 300 characters", "👍".repeat(300), answers(10), true],
])("whether a poll with %s can be posted", (_, question, written, isComplete) => {
  expect(isCompletePoll(question, written)).toBe(isComplete);
});
