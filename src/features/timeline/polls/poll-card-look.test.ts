/*
 * Checks what pollCardLook makes of a poll in each state, how the time left is put into words, and
 * how selectAnswer treats one press after another. The functions are called directly, with 0 as
 * the present time, so neither a clock nor a rendered card plays a part.
 */
import { expect, test } from "vitest";
import { poll, pollAnswer } from "../../../testing/messages.ts";
import { type Ballot, EMPTY_BALLOT, selectAnswer } from "./ballots.ts";
import { pollCardLook } from "./poll-card-look.ts";

/**
 * Has both a choice and the wish to see results, so the cases that use it also show which states
 * pass over the ballot.
 */
const looking: Ballot = { selected: ["a"], looking: true };
const chosen = [pollAnswer("a", { isChosen: true, isWinner: true }), pollAnswer("b")];

// After the state, poll, sent flag and ballot come the first answer's mark, whether results show,
// and the buttons to match. The last case is unsent and voted as well as ended, which proves that
// the end goes first.
test.each([
  ["Choosing", poll(), true, EMPTY_BALLOT, "Ring", false, { showResults: true, vote: "Faded" }],
  ["Choosing", poll({ maxSelections: 2 }), true, { selected: ["a"], looking: false }, "Box", false, { vote: "Ready" }],
  ["Choosing", poll({ isDisclosed: false }), true, looking, "Ring", false, { showResults: false }],
  ["Results", poll(), true, looking, "None", true, { goBack: true }],
  ["Posting", poll(), false, looking, "None", false, { showResults: false, goBack: false, removeVote: false }],
  ["Voted", poll({ hasVoted: true, answers: chosen }), true, looking, "Vote", true, { removeVote: true }],
  ["Voted", poll({ hasVoted: true, answers: chosen, showsResults: false }), true, EMPTY_BALLOT, "Vote", false, {}],
  ["Ended", poll({ hasEnded: true, hasVoted: true, answers: chosen }), false, looking, "Vote", true, { goBack: false }],
] as const)("%s: the card of %j", (kind, shown, isSent, ballot, mark, showsResult, buttons) => {
  const look = pollCardLook(shown, isSent, ballot, 0);
  // Arrays must match in length, so the empty object asks for a second answer without checking its
  // fields.
  expect(look).toMatchObject({ kind, answers: [{ mark, showsResult }, {}], buttons });
  const isChoosing = kind === "Choosing";
  expect(look.answers[0]?.selected).toBe(isChoosing && ballot.selected.length > 0);
  expect([look.answers[0]?.selectable, look.buttons.vote !== undefined]).toEqual([isChoosing, isChoosing]);
  // The voted cases have a winning answer too, which must stay unmarked until the poll has ended.
  expect([look.answers[0]?.winner, look.prompt === undefined]).toEqual(Array(2).fill(kind === "Ended"));
});

const MINUTE = 60_000;
// Each step rounds the one before: 24.5 hours are 1470 minutes, which round to 25 hours, more than
// 24, and so to 1 day.
test.each([
  [0, undefined],
  [1, "1m left"],
  [59.4 * MINUTE, "59m left"],
  [59.5 * MINUTE, "1h left"],
  [89 * MINUTE, "1h left"],
  [90 * MINUTE, "2h left"],
  [24 * 60 * MINUTE, "24h left"],
  [24.5 * 60 * MINUTE, "1d left"],
  [7 * 24 * 60 * MINUTE, "7d left"],
])("%d ms before its end a poll says %s", (left, words) => {
  expect(pollCardLook(poll({ endsAtMs: left }), true, EMPTY_BALLOT, 0).after).toBe(words);
});

test("a choice of one moves, and of several no more are taken than the poll allows", () => {
  const press = (maxSelections: number, ...pressed: readonly string[]) =>
    pressed.reduce((ballot, id) => selectAnswer(ballot, poll({ maxSelections }), id), EMPTY_BALLOT).selected;
  // The second press on "b" does not take it back: a choice of one can move but not be emptied.
  expect(press(1, "a", "b", "b")).toEqual(["b"]);
  expect(press(2, "a", "b", "c")).toEqual(["a", "b"]);
  // Taking "a" back makes room for "c", and the order of the presses is kept.
  expect(press(2, "a", "b", "a", "c")).toEqual(["b", "c"]);
});
