/*
 * Runs the poll dialogue in a real page against a scripted core. Every test goes through the plus
 * menu, as a reader would, and then checks both what the page shows and what the core was asked.
 * Held calls let a test choose when, and in which order, answers arrive; a hold is set up before
 * the step that causes its call.
 */
import { expect, test, vi } from "vitest";
import { auditedPages } from "../../../testing/audited-page.ts";
import type { ScriptedCore } from "../../../testing/scripted-core.ts";
import { livelyAccount, rooms } from "../../../testing/stories.ts";
import { settled } from "../../../testing/test-browser.ts";

const openPage = auditedPages();

/**
 * Small limits keep the edges near: a poll starts with two answers and is full at four. It counts
 * as complete with a question and at least two answers that aren't empty.
 */
const drafting = (): ScriptedCore =>
  livelyAccount()
    .answers("pollLimits", { minAnswers: 2, maxAnswers: 4, maxQuestionLength: 300 })
    .answers("pollQuestionLength", (text) => text.length)
    .answers("pollIsComplete", (question, answers) => question !== "" && answers.filter(Boolean).length > 1);

async function openDialog(core: ScriptedCore) {
  const walk = await openPage(core);
  const { page, press, choose } = walk;
  await press("Upload a File");
  await choose("Create Poll");
  const dialog = page.getByRole("dialog", { name: "Create a Poll" });
  await dialog.waitFor();
  // Finds an answer by its place in the list, counted from 1, so after a removal the same number
  // can mean another field.
  return { ...walk, dialog, answer: (place: number) => dialog.getByRole("textbox", { name: `Answer ${place}` }) };
}

test("a poll is written with the keyboard and posted once, however often Enter is pressed", async () => {
  const core = drafting();
  const { page, dialog, menu, answer, type, key, press, until, audit } = await openDialog(core);
  await audit("a new poll", dialog);
  await type("Which beds?");
  await until("11 / 300");
  await answer(1).fill("South");
  await answer(2).fill("West");
  await press("Add another answer");
  // Typed without choosing a field first, so the text lands in the third answer only if adding it
  // moved the focus there.
  await type("Roof");
  expect(await answer(3).inputValue()).toBe("Roof");
  await vi.waitFor(() =>
    expect(core.sent("pollIsComplete").at(-1)).toEqual(["Which beds?", ["South", "West", "Roof"]]),
  );
  // Remembered to show below that neither the duration nor the tick box makes the page ask again
  // whether the poll is complete.
  const checks = core.sent("pollIsComplete").length;
  await dialog.getByRole("button", { name: "Duration 24 hours" }).click();
  await audit("how long it runs", menu);
  await page.getByRole("menuitemcheckbox", { name: "1 week" }).click();
  await dialog.getByRole("checkbox", { name: "Allow Multiple Answers" }).check({ force: true });
  // Gives a needless check time to be sent before they are counted.
  await settled(page);
  expect(core.sent("pollIsComplete")).toHaveLength(checks);

  // The first posting fails, and the dialogue has to stay with all that was written, since the
  // second one sends the same poll.
  core.refuses("startPoll", "Network");
  await press("Post");
  await dialog.getByRole("alert").getByText("The poll could not be posted.").waitFor();
  // Held open, so the second Enter comes while the first posting is still unanswered.
  const posting = core.holds("startPoll");
  await answer(1).focus();
  await Promise.all([key("Enter"), key("Enter")]);
  const { args, answer: posted } = await posting;
  const poll = {
    question: "Which beds?",
    answers: ["South", "West", "Roof"],
    allowsMultiple: true,
    duration: "OneWeek",
  };
  expect(args).toEqual([{ roomId: rooms.seedlings.roomId }, poll]);
  // The old problem is gone while the new posting is still on its way.
  expect(await dialog.getByRole("alert").count()).toBe(0);
  posted(undefined);
  await dialog.waitFor({ state: "detached" });
  // The refused posting and one for the two presses of Enter; a third would mean that the poll was
  // posted twice.
  expect(core.sent("startPoll")).toHaveLength(2);
});

test("answers keep their fields when one is removed, within what polls may have", async () => {
  const { dialog, answer, button, press } = await openDialog(drafting());
  const removal = dialog.getByRole("button", { name: "Remove answer" });
  // Two answers are the fewest allowed, so none can be removed yet.
  expect(await removal.first().isDisabled()).toBe(true);
  await press("Add another answer");
  await press("Add another answer");
  expect(await button("Add another answer").isDisabled()).toBe(true);
  for (const place of [1, 2, 3, 4]) await answer(place).fill(`text ${place}`);
  // Places count from 0 here, so this removes "text 2". The others must keep their texts, and the
  // field added next must be empty instead of bringing the old text back.
  await removal.nth(1).click();
  await press("Add another answer");
  expect(await Promise.all([1, 2, 3, 4].map((place) => answer(place).inputValue()))).toEqual([
    "text 1",
    "text 3",
    "text 4",
    "",
  ]);
});

test("only what the core says of the newest draft counts", async () => {
  const core = drafting();
  const { dialog, answer, type, button } = await openDialog(core);
  await answer(1).fill("South");
  await dialog.getByRole("textbox", { name: "Question" }).focus();
  // Catches the check for the question "a"; the next hold catches the one for "ab".
  const first = core.holds("pollIsComplete");
  await type("a");
  const second = core.holds("pollIsComplete");
  await type("b");
  // Answered in reverse order: the newest draft is incomplete, and then the older check says
  // complete. If the late answer counted, Post would be enabled.
  (await second).answer(false);
  (await first).answer(true);
  await core.asked("pollQuestionLength", 3);
  await dialog.getByText("2 / 300").waitFor();
  expect(await button("Post").isDisabled()).toBe(true);
});

test("the dialogue comes up under nobody's hands, and can be asked for again when it could not come", async () => {
  const core = drafting();
  // Keeps the limits back, so the reader can move on before the dialogue is able to show.
  const limits = core.holds("pollLimits");
  const { page, press, choose, type, dialog } = await openPage(core);
  const ask = async (): Promise<void> => {
    await press("Upload a File");
    await choose("Create Poll");
  };
  await ask();
  const { answer } = await limits;
  // Turning to the message field calls the request off, so the limits that come next must not open
  // anything over the typing.
  await page.getByRole("textbox", { name: "Message #seedlings" }).click();
  answer({ minAnswers: 2, maxAnswers: 4, maxQuestionLength: 300 });
  await type("half a sentence");
  expect(await dialog.count()).toBe(0);

  const refused = core.holds("pollLimits");
  await ask();
  // A failed request must not block the next one: the third try gets the scripted limits, and the
  // dialogue opens.
  (await refused).refuse("Failed");
  await ask();
  await dialog.waitFor();
});
