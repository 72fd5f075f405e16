/*
 * Checks poll cards in a browser page that runs on a scripted core. A test puts messages with
 * polls into the timeline, lets the core answer, hold or refuse a call, and compares what was sent
 * with what the card shows. The scripted core doesn't count votes by itself: where a poll has to
 * change, the test feeds a Set with the new poll in place of the old row. Dialogs, spoken results,
 * timers and the lines of ended polls are checked in the same way.
 */
import { expect, test } from "vitest";
import type { MessageItem, PollCardInfo } from "../../../shared/core-port/messages.ts";
import { auditedPages } from "../../../testing/audited-page.ts";
import { drawnSince, notesDrawings } from "../../../testing/drawings.ts";
import { poll, pollAnswer } from "../../../testing/messages.ts";
import { message } from "../../../testing/records.ts";
import { livelyAccount, people, rooms } from "../../../testing/stories.ts";
import { leadsTo, settled, spokenOn } from "../../../testing/test-browser.ts";

const open = auditedPages();
const KEY = { roomId: rooms.seedlings.roomId };

/**
 * The question serves as the message's body and as the poll's question. The second argument
 * changes the poll, the third the message round it.
 */
const polled = (question: string, fields: Partial<PollCardInfo> = {}, more: Partial<MessageItem> = {}) =>
  message(people.priya, question, { rich: [], poll: poll({ question, ...fields }), ...more });
const roomWith = (...values: readonly MessageItem[]) => livelyAccount().starts("timeline", [{ kind: "Reset", values }]);

test("a vote goes out in the poll's order, stays chosen when it is refused, and can be taken back", async () => {
  const answers = ["a", "b", "c"].map((id) => pollAnswer(id));
  const item = polled("Which beds?", { answers, maxSelections: 2 });
  const core = roomWith(item).refuses("removePollVote", "Forbidden", "the poll is over");
  const { page, until, audit } = await open(core);
  const card = page.getByRole("group", { name: "Poll: Which beds?" });
  const press = (name: string) => card.getByRole("button", { name, exact: true }).click();
  const pressed = () => card.getByRole("button", { pressed: true }).allTextContents();
  await card.waitFor();
  // The body holds the same words, so a count of 1 shows that they aren't drawn a second time
  // beside the card.
  expect(await page.getByText("Which beds?").count()).toBe(1);
  expect(await card.getByRole("button", { name: "Vote" }).isDisabled()).toBe(true);
  // Chosen as c, a against the poll's order a, b, c. The vote is built by going through the poll's
  // own answers, so the core gets a, c below.
  await press("c");
  await press("a");
  // A look at the results and back must leave the ballot as it was.
  await press("Show results");
  await press("Go back to vote");
  expect(await pressed()).toEqual(["a", "c"]);
  // The poll is built anew on each call, so a field given to one call doesn't carry over to the
  // next. The rest of the item, its itemId included, stays the same.
  const tell = (fields: Partial<PollCardInfo>): void =>
    core.feeds("timeline", [
      { kind: "Set", index: 0, value: { ...item, poll: poll({ question: "Which beds?", answers, ...fields }) } },
    ]);
  // Held before the press, so that the request is still open while the poll changes under it.
  const voting = core.holds("voteInPoll");
  await press("Vote");
  const { refuse } = await voting;
  // The poll says that the vote counted and then that it didn't, all before the refusal.
  // usePollHost puts the ballot back after a refused vote if the store has none by then, which
  // keeps a and c pressed.
  tell({ hasVoted: true, maxSelections: 2 });
  await card.getByRole("button", { name: "Remove Vote" }).waitFor();
  tell({ maxSelections: 2 });
  refuse("Forbidden", "you may not");
  await until("The vote could not be sent: you may not.");
  expect(core.sent("voteInPoll")).toEqual([[KEY, item.itemId, ["a", "c"]]]);
  expect(await pressed()).toEqual(["a", "c"]);
  await audit("a poll", card);

  // From here the core takes the vote and the poll shows it at once, with a and c as the reader's
  // answers.
  core.answers("voteInPoll", () => {
    tell({ hasVoted: true, answers: answers.map((answer) => ({ ...answer, isChosen: answer.id !== "b" })) });
  });
  // The second press comes when "Remove Vote" stands there.
  await card.getByRole("button", { name: "Vote" }).dblclick({ delay: 60 });
  await card.getByRole("button", { name: "Remove Vote" }).waitFor();
  await settled(page);
  // The second press of the double click must not take back the vote that the first has just sent.
  // Settling first gives such a call time to show up.
  expect(core.sent("removePollVote")).toEqual([]);
  await press("Remove Vote");
  expect(await core.asked("removePollVote")).toEqual([KEY, item.itemId]);
  await until("The vote could not be removed: the poll is over.");
  // The poll now says that there is no vote, and no refused vote stands behind it, so nothing is
  // left chosen.
  tell({});
  await card.getByRole("button", { name: "Vote" }).waitFor();
  expect(await pressed()).toEqual([]);
});

test("the keyboard stays at a poll whose buttons change under it, hears the results, and presses once when held", async () => {
  const answers = [pollAnswer("a"), pollAnswer("b")];
  const item = polled("Which beds?", { answers });
  const core = roomWith(item);
  // The changed poll arrives while the vote is being answered, so the buttons are exchanged while
  // the focus is on one of them.
  core.answers("voteInPoll", () => {
    const voted = [pollAnswer("a", { isChosen: true, votes: 1 }), pollAnswer("b")];
    const value = { ...item, poll: poll({ answers: voted, hasVoted: true }) };
    core.feeds("timeline", [{ kind: "Set", index: 0, value }]);
  });
  const { page, key } = await open(core);
  const said = await spokenOn(page);
  // Asks for the name and the focus on one element, so it would time out if the focus fell back to
  // the page.
  const focused = (name: string) =>
    page.getByRole("button", { name, exact: true }).and(page.locator(":focus")).waitFor();
  await page.getByRole("button", { name: "a", exact: true }).click();
  await page.getByRole("button", { name: "Show results" }).focus();
  await key("Enter");
  await focused("Go back to vote");
  await key("Enter");
  await focused("Show results");
  await key("Tab");
  await page.keyboard.down("Enter");
  await focused("Remove Vote");
  // A second down without an up is what a held key sends: the browser marks it as a repeat. It
  // lands on "Remove Vote", which must not take it as a press.
  await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  expect([core.sent("voteInPoll").length, core.sent("removePollVote").length]).toEqual([1, 0]);
  // The first is heard when the results are opened, the second when the vote is in.
  expect(await said()).toEqual(["a: 0 votes; b: 0 votes", "a: 1 vote, yours; b: 0 votes"]);

  core.answers("removePollVote", () => core.feeds("timeline", [{ kind: "Set", index: 0, value: item }]));
  await key("Enter");
  await focused("Vote");
  // The vote is gone and no answer is chosen, so the count of sent votes stays at 1.
  await key("Enter");
  expect(core.sent("voteInPoll"), "with no answer chosen").toHaveLength(1);
});

test("one timer tells all polls the time, and its tick draws nothing but them", async () => {
  const endsAtMs = Date.UTC(2026, 0, 5, 12);
  const core = roomWith(polled("First?", { endsAtMs }), message(people.jonas, "Well"), polled("Second?", { endsAtMs }));
  const { page, until } = await open(core, {
    prepare: async (loading) => {
      // The page starts ten minutes before the end, which gives "10m left". Running the clock on
      // by 60,000 ms leaves nine.
      await loading.clock.install({ time: endsAtMs - 10 * 60_000 });
      await notesDrawings(loading);
      // Wraps the timer functions before the page's own code runs and keeps the ids of the
      // intervals of 60,000 ms, so the size of the set is the number of minute timers still
      // running.
      await loading.addInitScript(() => {
        const minutes = new Set<number>();
        // The originals are kept under other names, or the replacements would call themselves
        // without end.
        const { setInterval: start, clearInterval: stop } = window;
        Object.assign(window, {
          minutes,
          setInterval: (run: () => void, wait: number) => {
            const timer = start(run, wait);
            if (wait === 60_000) minutes.add(timer);
            return timer;
          },
          clearInterval: (timer: number) => {
            minutes.delete(timer);
            stop(timer);
          },
        });
      });
    },
  });
  const timers = () => page.evaluate(() => (window as unknown as { minutes: Set<number> }).minutes.size);
  await until("10m left");
  expect(await timers()).toBe(1);
  // Clears away the drawings of the opening, so that the next call gives those of the tick alone.
  await drawnSince(page);
  await page.clock.runFor(60_000);
  await until("9m left");
  const drawn = await drawnSince(page);
  // One drawing for each of the two polls, and none of a component that is given the host, such as
  // a whole row would be.
  expect(drawn.filter(({ props }) => props.includes("polls"))).toHaveLength(2);
  expect(drawn.filter(({ props }) => props.includes("host"))).toEqual([]);
  core.feeds("timeline", [{ kind: "Reset", values: [message(people.jonas, "Nothing to vote on")] }]);
  await until("Nothing to vote on");
  // With the last poll gone from the list, its timer has to stop too.
  expect(await timers()).toBe(0);
});

test("the reader ends their own poll once they have confirmed it", async () => {
  const item = polled("Done?", { canEnd: true });
  const core = roomWith(item).refuses("endPoll", "Network", "no answer");
  const { page, choose, dialog, until, audit } = await open(core);
  // Goes the whole way from the context menu to the dialog and presses the button of the given
  // name there.
  const end = async (answer: string): Promise<void> => {
    await page.getByRole("group", { name: "Poll: Done?" }).click({ button: "right" });
    await choose("End Poll");
    await dialog.getByText("The poll ends for everyone and takes no more votes. This cannot be undone.").waitFor();
    await audit("ending a poll?", dialog);
    await dialog.getByRole("button", { name: answer, exact: true }).click();
  };
  await end("Cancel");
  await settled(page);
  // A cancelled dialog sends nothing, even after the page has had time to do so.
  expect(core.sent("endPoll")).toEqual([]);
  await end("End Poll");
  expect(await core.asked("endPoll")).toEqual([KEY, item.itemId]);
  await until("The poll could not be ended: no answer.");
});

test("the line of an ended poll says how it went and leads to the poll", async () => {
  const item = polled("Which beds?", { hasEnded: true });
  // The time is built from local parts, so the text says 09:30 in whichever time zone the test
  // runs.
  const line = {
    ...{ pollEventId: item.eventId ?? "", question: "Which beds?", senderId: people.priya.userId },
    ...{ senderName: "Priya Nair", senderAvatarIndex: 3, endedAtMs: new Date(2026, 0, 5, 9, 30).getTime() },
  };
  // Two winners share one line and take the plural, "Winning answers • 40%". A poll without
  // winners says "No votes" and gives no percentage.
  const pollEndLines = [
    { ...line, winners: ["South", "West"], winnerPercent: 40 },
    { ...line, pollEventId: "$other", question: "Who?", winners: [], winnerPercent: 0 },
  ];
  const core = roomWith(item, message(people.jonas, "Well", { pollEndLines }));
  const { page, audit } = await open(core);
  const lines = page.locator("[data-poll-end-line]");
  await lines.first().waitFor();
  const texts = (await lines.allInnerTexts()).map((text) => text.replaceAll(/\s+/g, " "));
  expect(texts).toEqual([
    "Priya Nair's poll Which beds? has closed. 05.01.2026 09:30 South, West Winning answers • 40% View Poll",
    "Priya Nair's poll Who? has closed. 05.01.2026 09:30 No votes View Poll",
  ]);
  await audit("the ends of polls", page.getByRole("list", { name: /^Messages/ }));
  await leadsTo(page, "Poll ended", () => lines.first().getByRole("button", { name: "View Poll" }).click());
});
