/*
 * Drives the built page with Playwright against a scripted core, and checks both what the message
 * box shows and what it asks of the core. The tests start from `openBox`, which leaves the caret
 * in the box of one room. Much here is about timing: `holds` catches a coming request so that the
 * test can answer or refuse it later, `answers` and `refuses` settle the outcome beforehand,
 * `asked` waits for a request and `sent` lists those made so far. A hold or an answer therefore
 * has to be set before the key press that leads to the request.
 */
import type { Page } from "playwright-core";
import { describe, expect, test, vi } from "vitest";
import { LEAST_SIZE } from "../../composition/main/window-zoom.ts";
import { type BuiltPageOptions, builtPages } from "../../testing/built-page.ts";
import { drawnSince, notesDrawings } from "../../testing/drawings.ts";
import type { ScriptedCore } from "../../testing/scripted-core.ts";
import { livelyAccount, people, rooms } from "../../testing/stories.ts";
import { settled } from "../../testing/test-browser.ts";

const openPage = builtPages();
const { roomId } = rooms.seedlings;
const KEY = { roomId };

/** The open room of a made-up account, with the caret in its message box. */
async function openBox(core: ScriptedCore = livelyAccount(), options?: BuiltPageOptions) {
  const page = await openPage(core, options);
  const field = page.getByRole("textbox", { name: "Message #seedlings" });
  // The keyboard helpers below type into whatever has the focus, so without this click their keys
  // would miss the box.
  await field.click();
  return {
    core,
    page,
    field,
    // A function and not a value, since the words change under the test. The field is a locator,
    // which looks its element up anew at each use and so outlives the change from the plain field
    // to the editor.
    text: () => field.innerText(),
    type: (text: string) => page.keyboard.type(text),
    press: (key: string) => page.keyboard.press(key),
    replyBar: page.getByRole("group", { name: "Reply", exact: true }),
    toast: (text: string) => page.getByRole("status").getByText(text).waitFor(),
    tiles: page.getByRole("list", { name: "Files to send" }).getByRole("listitem"),
  };
}

/** Waits until the box has its draft: what is typed before goes into one notice with it. */
async function untilDrafted({ core, page }: { readonly core: ScriptedCore; readonly page: Page }): Promise<void> {
  // The request shows just that the page has asked. Its answer still has to reach the box, hence
  // the wait for the page to settle.
  await core.asked("draft");
  await settled(page);
}

/** Answers the newest message, by the keyboard. */
async function reply(page: Page): Promise<void> {
  // The focus has to leave the box first, as "r" would be a mere letter there. On the message it
  // starts the reply.
  await page.keyboard.press("Shift+Tab");
  await page.keyboard.press("r");
  await page.getByRole("group", { name: "Reply", exact: true }).waitFor();
}

/**
 * A file's content is its own name, so the name sets the size: "a.txt" has 5 bytes. The test of
 * the upload limit counts on this.
 */
const file = (name: string, mimeType = "text/plain") => ({ name, mimeType, buffer: Buffer.from(name) });
const pick = (page: Page, ...names: string[]) =>
  page.locator("input[type=file]").setInputFiles(names.map((name) => file(name)));

describe("sending", () => {
  test("empties the box at once, and the reply goes along", async () => {
    const { core, page, text, type, press, replyBar } = await openBox();
    await reply(page);
    await type("**yes**");
    // Held before Enter, so that the next lines see the box while the message is still on its way:
    // text and reply bar must be gone before the core has answered.
    const sending = core.holds("sendMarkdown");
    await press("Enter");
    const { args, answer } = await sending;
    expect(args).toEqual([KEY, "**yes**", { itemId: expect.any(String), mentionsAuthor: true }]);
    expect([(await text()).trim(), await replyBar.count()]).toEqual(["", 0]);
    answer({ kind: "Sent" });
    // Undo must not bring back a message that has been sent, so the box's history may not reach
    // behind the sending.
    await press("Control+z");
    expect((await text()).trim()).toBe("");
  });

  test("takes a quick Enter behind what no completion knows, and leaves what is typed next in the box", async () => {
    const { core, page, text, type, press } = await openBox();
    // This row is the trap. It fits "#5", and the card still offers it when "4" is typed; an Enter
    // that took it would put the room "5 o'clock" in place of "#54".
    core.answers("completions", [{ kind: "Room", roomId, displayName: "5 o'clock" }]);
    await type("see #5");
    await page.getByRole("region", { name: "Completions" }).waitFor();
    // Set after the first card has come, so that it catches the question for "#54". Enter and
    // "next" are then typed while that question is open: the Enter has to wait for the answer, and
    // "next" must not slip into the message that it sends.
    const completing = core.holds("completions");
    await type("4");
    await press("Enter");
    await type("next");
    (await completing).answer([]);
    // The last argument is the reply, and there is none here.
    expect(await core.asked("sendMarkdown")).toEqual([KEY, "see #54", undefined]);
    await expect.poll(text).toBe("next");
  });

  test("that fails gives text and reply back, but never over what was typed since", async () => {
    const { core, page, text, type, press, replyBar, toast } = await openBox();
    await reply(page);
    core.refuses("sendMarkdown", "Failed");
    await type("first");
    await press("Enter");
    await toast("The message could not be sent.");
    expect([await text(), await replyBar.count()]).toEqual(["first", 1]);

    // The second try has another word typed while it is open. The box then shows "second" alone,
    // but the reply returns, and the draft joins both as "first" and "second" on two lines, so
    // that the failed words are not lost.
    const sending = core.holds("sendMarkdown");
    await press("Enter");
    const { refuse } = await sending;
    await type("second");
    refuse("Failed");
    await replyBar.waitFor();
    expect(await text()).toBe("second");
    // Whoever comes back finds both.
    await vi.waitFor(() => expect(core.sent("keepDraft").at(-1)).toEqual([KEY, "first\nsecond"]));
  });

  test("that fails keeps the text also for whoever has emptied the box since and leaves it", async () => {
    const { core, text, type, press, toast } = await openBox();
    const sending = core.holds("sendMarkdown");
    await type("first");
    await press("Enter");
    const { refuse } = await sending;
    await type("x");
    await press("Backspace");
    // The core has to have heard of the emptied box before the refusal comes. Otherwise the test
    // would not show that the returned text replaces a draft that was already kept as empty.
    await vi.waitFor(() => expect(core.sent("keepDraft").at(-1)).toEqual([KEY, ""]));
    refuse("Failed");
    await toast("The message could not be sent.");
    expect(await text()).toBe("first");
    await vi.waitFor(() => expect(core.sent("keepDraft").at(-1)).toEqual([KEY, "first"]));
  });

  test("sends nothing of blanks; what is typed before the timeline is open is kept once it is", async () => {
    // A timeline that starts with nothing stays unopened until the test feeds it.
    const core = livelyAccount().starts("timeline", () => undefined);
    const { page, text, type, press } = await openBox(core);
    await type("early");
    await settled(page);
    // The word stands in the box, but the core gets no draft of a room whose own draft has not
    // been read yet.
    expect([await text(), core.sent("keepDraft")]).toEqual(["early", []]);
    const reading = core.holds("draft");
    // The reset opens the timeline, and with that the page asks for the draft. The hold stands one
    // line earlier, since the question follows at once.
    core.feeds("timeline", [{ kind: "Reset", values: [] }], KEY);
    (await reading).answer("");
    expect(await core.asked("keepDraft")).toEqual([KEY, "early"]);
    expect(await core.asked("setTyping")).toEqual([KEY, true]);
    await press("Control+a");
    await type("  ");
    await press("Enter");
    // That something was not sent can be checked only after the page has had the time to send it.
    await settled(page);
    expect([await text(), core.sent("sendMarkdown")]).toEqual(["  ", []]);
  });

  test("goes on while the timeline opens: no Enter is lost, and no words run into the next ones", async () => {
    const core = livelyAccount().starts("timeline", () => undefined);
    // Two holds in a row catch two requests in their order: the first Enter gets the first, the
    // second Enter the other. Both are set before the page opens, as the messages go out although
    // the timeline has not opened.
    const [first, second] = [core.holds("sendMarkdown"), core.holds("sendMarkdown")];
    const { text, type, press, toast } = await openBox(core);
    for (const words of ["one", "two"]) {
      await type(words);
      await press("Enter");
    }
    expect([(await first).args[1], (await second).args[1], (await text()).trim()]).toEqual(["one", "two", ""]);
    // The timeline could not be opened after all.
    (await second).refuse("Failed");
    await toast("The message could not be sent.");
    // "one" is still under way and has not failed, so the refusal of the second message gives back
    // just that one's text.
    expect(await text()).toBe("two");
  });
});

test("what is typed in a room that has not opened yet waits there for whoever comes back", async () => {
  const core = livelyAccount().starts("timeline", () => undefined);
  const { page, text, type, field } = await openBox(core);
  await type("half a sentence");
  // Twice, because the second visit leaves words behind that were not typed in it but had
  // themselves been restored.
  for (let visits = 0; visits < 2; visits += 1) {
    await page.getByRole("button", { name: "welcome" }).click();
    await page.getByRole("textbox", { name: "Message #welcome" }).waitFor();
    await page.getByRole("button", { name: "seedlings" }).click();
    await field.getByText("half a sentence").waitFor();
  }
  // Also for the last visit, which the core may not have heard of yet.
  core.starts("timeline", [{ kind: "Reset", values: [] }]);
  // Only now has the timeline opened, and the words that had waited in the page reach the core as
  // a draft.
  expect(await core.asked("keepDraft")).toEqual([KEY, "half a sentence"]);
  expect(await text()).toBe("half a sentence");
});

test("whoever comes back to a box writes on behind what they left there, also before the core has given it", async () => {
  const core = livelyAccount().answers("sendMarkdown", { kind: "Sent" });
  const { page, field, type, press } = await openBox(core);
  // Without this the first words would still be waiting for the draft, which is the case of
  // another test. Here they are in the box of a room that is fully open.
  await untilDrafted({ core, page });
  await type("half a sen");
  await page.getByRole("button", { name: "welcome" }).click();
  await page.getByRole("textbox", { name: "Message #welcome" }).waitFor();
  // The hold names the room, so that the box of #welcome still gets its own draft. It is left
  // unanswered: what the box shows on the return has to come from the page itself.
  const reading = core.holds("draft", KEY);
  await page.getByRole("button", { name: "seedlings" }).click();
  await field.waitFor();
  await reading;
  // Typed without a click into the field. The two parts make "half a sentence" only if the caret
  // stands behind the restored words, not before them.
  await type("tence");
  await press("Enter");
  expect((await core.asked("sendMarkdown"))[1]).toBe("half a sentence");
});

test.each([
  ["", "open", "half a sentence"],
  ["a plan", "open", "a plan\nhalf a sentence"],
  ["a plan", "left", "a plan\nhalf a sentence"],
])("what is typed before the core has given the draft %j is kept as the app closes with the box %s", async (...row) => {
  // A draft and the words typed before it came are joined by a line break, with the draft first:
  // "a plan" and "half a sentence" are kept as two lines. Leaving the box beforehand must make no
  // difference.
  const [draft, box, kept] = row;
  const core = livelyAccount().starts("timeline", () => undefined);
  const { page, type } = await openBox(core);
  await type("half a sentence");
  core.answers("draft", draft);
  if (box === "left") {
    await page.getByRole("button", { name: "welcome" }).click();
    await page.getByRole("textbox", { name: "Message #welcome" }).waitFor();
  }
  // Has the page hand in what it still holds, as at the closing of the app. The timeline has not
  // opened by then, so nothing was kept earlier.
  core.finishWrites();
  expect(await core.asked("keepDraft")).toEqual([KEY, kept]);
});

test("a page that has handed in what it held takes no word and no Enter more, as the core would not hear of them", async () => {
  const core = livelyAccount().answers("keepStandIn", undefined);
  const { page, text, type } = await openBox(core);
  await untilDrafted({ core, page });
  await type("last words");
  core.finishWrites();
  // This request marks the end of the handing in. The keys that follow must change neither the box
  // nor the kept draft, as otherwise the box would show words that are lost.
  await core.asked("keepStandIn");
  await page.keyboard.type(", and more");
  await page.keyboard.press("Enter");
  expect(await text()).toBe("last words");
  expect(core.sent("sendMarkdown")).toEqual([]);
  expect(core.sent("keepDraft").at(-1)).toEqual([KEY, "last words"]);
});

test("what could not be sent after all is in the box again for whoever has left it meanwhile", async () => {
  const { core, page, field, type, press, toast } = await openBox();
  const sending = core.holds("sendMarkdown");
  await type("said in passing");
  await press("Enter");
  const { refuse } = await sending;
  // The refusal has to come while another room's box is on the screen. The words may not land in
  // that one: they wait for the return to their own room.
  await page.getByRole("button", { name: "welcome" }).click();
  await page.getByRole("textbox", { name: "Message #welcome" }).waitFor();
  refuse("Failed");
  await toast("The message could not be sent.");
  await page.getByRole("button", { name: "seedlings" }).click();
  await field.getByText("said in passing").waitFor();
});

test("a draft outlives what its writer types and sends before it has come", async () => {
  const core = livelyAccount();
  // The draft is held back so that "ok" is typed and stands in the box first.
  const reading = core.holds("draft");
  const { text, type, press } = await openBox(core);
  const { answer } = await reading;
  await type("ok");
  answer("a long draft");
  // Two different things from here on: the box goes on showing just "ok", while the kept draft has
  // the late text before it. Enter therefore sends "ok" and not the long draft.
  expect(await core.asked("keepDraft")).toEqual([KEY, "a long draft\nok"]);
  expect(await text()).toBe("ok");
  const sending = core.holds("sendMarkdown");
  await press("Enter");
  const { args, refuse } = await sending;
  expect(args.slice(0, 2)).toEqual([KEY, "ok"]);
  // Not only once it is sent: by then its writer may have left.
  expect(await core.asked("keepDraft", 2)).toEqual([KEY, "a long draft"]);
  refuse("Failed");
  // Third notice in a row: both texts before sending, the long draft alone while "ok" is under
  // way, and both again once it has been refused.
  expect(await core.asked("keepDraft", 3)).toEqual([KEY, "a long draft\nok"]);
});

test("the people to mention can be seen whatever the box holds, and are offered again in the next message", async () => {
  const members = Object.values(people).map((one) => ({ kind: "Member" as const, ...one }));
  const core = livelyAccount().answers("completions", members).answers("sendMarkdown", { kind: "Sent" });
  // The smallest window leaves the card the least room above a box that has grown by twelve lines.
  const { page, type, press, field } = await openBox(core, LEAST_SIZE);
  const card = page.getByRole("region", { name: "Completions" });
  /** Whether the lit row lies whole in the window, under nothing else. */
  const isLitSeen = () =>
    field.evaluate((element) => {
      // The field names the lit row by this attribute, while the focus itself stays in the field.
      const row = document.getElementById(element.getAttribute("aria-activedescendant") ?? "");
      const { left = 0, top = 0, bottom = 0 } = row?.getBoundingClientRect() ?? {};
      // Looks one pixel inside the row's upper and lower edge, 20 pixels in from its left. Outside
      // the window `elementFromPoint` gives null, which no row contains, and with no lit row the
      // check fails too.
      return [top + 1, bottom - 1].every((y) => row?.contains(document.elementFromPoint(left + 20, y)));
    });
  for (let line = 0; line < 12; line += 1) await press("Shift+Enter");
  await type("@");
  await card.waitFor();
  expect(await isLitSeen()).toBe(true);
  // Lights another row, which may first have to be scrolled into sight, so the answer is polled
  // for.
  await press("ArrowUp");
  await expect.poll(isLitSeen).toBe(true);

  // Closes the card, since Enter would otherwise take the lit person and not send. Having put the
  // card away here must not keep it from opening for the "@" in the next message.
  await press("Escape");
  await press("Enter");
  await core.asked("sendMarkdown");
  for (let line = 0; line < 12; line += 1) await press("Shift+Enter");
  await type("@");
  await card.waitFor();
});

test("takes nothing while its timeline could not be opened", async () => {
  const { core, page, field } = await openBox();
  core.ends("timeline", { kind: "Failed", message: "gone" }, KEY);
  // The failure reaches the page a little later, so the test waits for the box to be marked as
  // disabled before it looks at the field.
  await page.locator('[role="group"][aria-disabled="true"]').waitFor();
  expect(await field.isEditable()).toBe(false);
});

test("each change is kept as the draft with one notice, and the draft comes back at the next start", async () => {
  const { core, page, type, press } = await openBox();
  // Letters typed before the draft is in would go into a single notice with it, and the count
  // below would be off.
  await untilDrafted({ core, page });
  await type("ab");
  await press("Backspace");
  await press("Backspace");
  // Four changes give four notices of each kind: "a", "ab", "a" and the emptied box. The last one
  // also says that the reader has stopped typing.
  await core.asked("setTyping", 4);
  expect(core.sent("keepDraft").map(([, markdown]) => markdown)).toEqual(["a", "ab", "a", ""]);
  expect(core.sent("setTyping").map(([, on]) => on)).toEqual([true, true, true, false]);

  const next = await openBox(livelyAccount().answers("draft", "kept **words**"));
  await next.field.locator("strong").getByText("words").waitFor();
  await next.type("!");
  // The exclamation mark is typed right behind the bold word and becomes part of it, so it stands
  // before the closing asterisks.
  expect(await next.core.asked("keepDraft")).toEqual([KEY, "kept **words!**"]);
});

test("a letter asks the core twice and draws no message", async () => {
  const { core, page, type } = await openBox(livelyAccount(), { prepare: notesDrawings });
  await core.asked("draft");
  // Opening the page still draws for a while. The test begins once a look finds nothing new drawn
  // since the one before.
  await expect.poll(async () => (await drawnSince(page)).length).toBe(0);
  // Empties the log in place, so that the list compared at the end holds just what the one letter
  // caused.
  core.requests.length = 0;
  await type("a");
  const drawn = await drawnSince(page);
  const taking = (prop: string) => drawn.filter(({ props }) => props.includes(prop)).length;
  // Guards the next check: if the notes caught no drawing whatever, a count of zero messages would
  // prove nothing.
  expect(taking("onBlankChange"), "the field draws").toBeGreaterThan(0);
  expect(taking("item")).toBe(0);
  await core.asked("setTyping");
  expect(core.requests.map(({ method }) => method)).toEqual(["keepDraft", "setTyping"]);
});

describe("a slash command", () => {
  test("that the core refuses comes back with a word on why", async () => {
    const { core, text, type, press, toast } = await openBox();
    core.answers("sendMarkdown", { kind: "Refused", command: "Me", reason: "NeedsText" });
    await type("/me ");
    await press("Enter");
    await toast("/me needs a text after it.");
    expect(await text()).toBe("/me ");

    // What was written on by then is for the same person, and not for the room.
    await press("Control+a");
    await type("/msg jonas The key is under the pot");
    const sending = core.holds("sendMarkdown");
    await press("Enter");
    const { answer } = await sending;
    // Typed while the core still looks at the command. When the refusal comes, the command returns
    // before these words into the box itself, unlike a plain message that failed, which stays out
    // of it and goes into the draft.
    await type("Good morning");
    answer({ kind: "Refused", command: "Msg", reason: "SeveralPeople", person: "jonas" });
    await toast("Several people are called jonas. Mention the one you mean.");
    expect(await text()).toMatch(/^\/msg jonas The key is under the pot\s+Good morning$/);
    const both = "/msg jonas The key is under the pot\nGood morning";
    await vi.waitFor(() => expect(core.sent("keepDraft").at(-1)).toEqual([KEY, both]));
  });

  test("stays in the box while the reader is asked, and goes once it is done", async () => {
    const { core, page, text, type, press } = await openBox();
    const { userId, displayName } = people.kofi;
    // The core does not kick by itself on such an answer. It hands back whom the command is about,
    // the page puts the question, and only a yes leads to the request `kick`.
    core
      .answers("sendMarkdown", { kind: "Moderate", command: "Kick", userId, displayName, reason: "spam" })
      .answers("kick", undefined);
    await type("/kick kofi spam");
    await press("Enter");
    const question = page.getByRole("dialog", { name: "Kick 'Kofi Mensah'" });
    await question.getByRole("button", { name: "Cancel" }).click();
    // Cancel leaves the command where it was, so that the next Enter can put the same question
    // again.
    expect([await text(), core.sent("kick")]).toEqual(["/kick kofi spam", []]);
    await press("Enter");
    await question.getByRole("button", { name: "Kick" }).click();
    // The reason comes from the core's answer to the command and is passed on as the third
    // argument.
    expect(await core.asked("kick")).toEqual([roomId, userId, "spam"]);
    await vi.waitFor(() => expect(core.sent("keepDraft").at(-1)).toEqual([KEY, ""]));
    expect((await text()).trim()).toBe("");
  });

  test("makes room for the next one while the homeserver has it wait, and is back where that refuses it", async () => {
    const { core, page, text, type, press, toast } = await openBox();
    // Runs one kick up to the point at which its request is open, and returns the function that
    // refuses it. So two of them can be under way together and fail in an order that the test
    // chooses.
    const kick = async (name: "kofi" | "jonas") => {
      const { userId, displayName } = people[name];
      core.answers("sendMarkdown", { kind: "Moderate", command: "Kick", userId, displayName });
      const kicking = core.holds("kick");
      await type(`/kick ${name}`);
      await press("Enter");
      await page.getByRole("dialog", { name: displayName }).waitFor();
      // The question has the focus by now, so this Enter answers it with yes.
      await press("Enter");
      const { args, refuse } = await kicking;
      expect(args[1]).toBe(userId);
      return () => refuse("Forbidden", "not here");
    };
    // Kofi's command fails while that for Jonas is still open, so it is told by a toast and not
    // put back. Once Jonas's fails as well, nothing is left to wait for and "/kick jonas" returns.
    const refuseKofi = await kick("kofi");
    const refuseJonas = await kick("jonas");
    refuseKofi();
    await toast("Kofi Mensah could not be kicked: not here.");
    // The next one would be written behind it.
    expect((await text()).trim()).toBe("");
    // A key that writes nothing must not count as writing on, or the command would not come back
    // after it.
    await press("Alt");
    refuseJonas();
    await toast("Jonas Weber could not be kicked: not here.");
    await expect.poll(text).toBe("/kick jonas");
  });

  test("is not put before what its writer has left in the box on a later visit", async () => {
    const { core, page, field, text, type, press, toast } = await openBox();
    const goTo = async (name: string): Promise<void> => {
      await page.getByRole("button", { name }).click();
      await page.getByRole("textbox", { name: `Message #${name}` }).waitFor();
    };
    const { userId, displayName } = people.kofi;
    core.answers("sendMarkdown", { kind: "Moderate", command: "Kick", userId, displayName });
    const kicking = core.holds("kick");
    await type("/kick kofi");
    await press("Enter");
    await page.getByRole("dialog", { name: displayName }).waitFor();
    await press("Enter");
    const { refuse } = await kicking;
    // Away and back again: the box that stands there now is a later one than that in which the
    // command was given.
    await goTo("welcome");
    await goTo("seedlings");
    await field.click();
    await type("about the others");
    await goTo("welcome");
    refuse("Forbidden", "not here");
    await toast("Kofi Mensah could not be kicked: not here.");
    // The scripted core keeps no drafts by itself, so the one that the reader left is set by hand
    // for the last visit.
    core.answers("draft", "about the others");
    await goTo("seedlings");
    // The command must not be put before it: these words were written on a visit that knew nothing
    // of the kick any more.
    await expect.poll(text).toBe("about the others");
  });

  test("puts its question to nobody who writes on by then: the next Enter would be the answer", async () => {
    const { core, page, text, type, press, toast } = await openBox();
    const sending = core.holds("sendMarkdown");
    await type("/kick kofi");
    await press("Enter");
    const { answer } = await sending;
    // The word comes between the Enter and the core's answer. A question that opened now would
    // take the focus in the middle of typing.
    await type("hello");
    answer({ kind: "Moderate", command: "Kick", userId: people.kofi.userId, displayName: "Kofi Mensah" });
    await toast("/kick Kofi Mensah was not carried out, since you went on meanwhile.");
    // The box keeps what was typed since, and the command is given up with a toast.
    expect([await text(), await page.getByRole("dialog").count()]).toEqual(["hello", 0]);
  });

  test("leaves the room after the room's own question", async () => {
    const { core, page, text, type, press, toast } = await openBox();
    core.answers("sendMarkdown", { kind: "Leave" });
    await type("/leave");
    await press("Enter");
    const question = page.getByRole("dialog", { name: "Leave seedlings" });
    await question.getByRole("button", { name: "Cancel" }).click();
    // Neither the question nor its Cancel takes the command out of the box.
    expect([await text(), core.sent("leaveRoom")]).toEqual(["/leave", []]);
    await press("Enter");
    // The homeserver's refusal comes after the reader has said yes. The command has to be back in
    // the box then, since the test sends it once more with a bare Enter.
    core.refuses("leaveRoom", "Forbidden", "not yet");
    await question.getByRole("button", { name: "Leave" }).click();
    await toast("seedlings could not be left: not yet.");
    await expect.poll(text).toBe("/leave");
    core.answers("leaveRoom", undefined);
    await press("Enter");
    await question.getByRole("button", { name: "Leave" }).click();
    // The refused request counts as the first, so the one that succeeds is the second.
    expect(await core.asked("leaveRoom", 2)).toEqual([roomId]);
    await page.getByRole("heading", { name: "welcome", exact: true }).waitFor();
  });
});

describe("files", () => {
  test("wait in the order in which they were chosen, and go with the text and the reply", async () => {
    const { core, page, field, text, type, press, tiles, replyBar } = await openBox();
    await reply(page);
    await type("look");
    await pick(page, "a.txt", "b.txt");
    await tiles.nth(1).waitFor();
    // The same name a second time is a file of its own and not a duplicate to be dropped: the box
    // holds a.txt, b.txt and a.txt.
    await pick(page, "a.txt");
    await tiles.nth(2).waitFor();
    expect(await field.getAttribute("aria-description")).toMatch(/^Replying to .+, 3 files to send$/);
    await tiles.nth(1).hover();
    // Positions count from zero, so this removes b.txt and leaves the two files called a.txt.
    await tiles.nth(1).getByRole("button", { name: "Delete Attachment" }).click();
    const sending = core.holds("sendFiles");
    await press("Enter");
    const { args, answer } = await sending;
    expect(args[1].map(({ name }) => name)).toEqual(["a.txt", "a.txt"]);
    expect(args.slice(2)).toEqual(["look", { itemId: expect.any(String), mentionsAuthor: true }]);
    // A second Enter meanwhile takes no reply that was started since.
    await reply(page);
    // The files are still under way, so this Enter sends nothing, and it must not use up the reply
    // that was begun in the meantime either.
    await press("Enter");
    expect([await replyBar.count(), core.sent("sendFiles").length]).toEqual([1, 1]);
    // Nor does one in the box that stands there after a look at another room.
    await page.getByRole("button", { name: "welcome" }).click();
    await tiles.first().waitFor({ state: "detached" });
    // Stands for the draft that the core would have kept: the caption is still in the box until
    // the files have gone.
    core.answers("draft", "look");
    await page.getByRole("button", { name: "seedlings" }).click();
    await tiles.first().waitFor();
    await field.getByText("look").click();
    await press("Enter");
    answer({ kind: "Sent" });
    await tiles.first().waitFor({ state: "detached" });
    // One request in the end, although Enter was pressed three times, twice of them while the
    // first was open.
    expect([(await text()).trim(), core.sent("sendFiles").length]).toEqual(["", 1]);
  });

  test.each([
    ["after", ["goes", "leaves"]],
    ["before", ["leaves", "goes"]],
  ])("take along a text that was entered before the draft had come, whose writer leaves %s that", async (_, steps) => {
    const core = livelyAccount();
    // Nobody ever answers this request, so the box stays without its draft for the whole test.
    void core.holds("draft");
    const { page, field, text, type, press, tiles } = await openBox(core);
    await type("look");
    await pick(page, "a.txt");
    await tiles.first().waitFor();
    const sending = core.holds("sendFiles");
    await press("Enter");
    const { answer } = await sending;
    // Goes behind the caption while the files are on their way. Once they have gone, "look" has to
    // be taken out and "and write" has to stay.
    await type(" and write");
    // The same two steps in either order: the caption has to be taken out of a box on the screen
    // as well as out of one that the reader has left.
    for (const step of steps) {
      if (step === "goes") answer({ kind: "Sent" });
      else {
        await page.getByRole("button", { name: "welcome" }).click();
        await page.getByRole("textbox", { name: "Message #welcome" }).waitFor();
      }
      await settled(page);
    }
    // An earlier draft would be gone.
    expect(core.sent("keepDraft")).toEqual([]);
    await page.getByRole("button", { name: "seedlings" }).click();
    await field.getByText("and write").waitFor();
    expect(await text()).toBe("and write");
  });

  test("say what became of each when the sending stops", async () => {
    const { core, page, text, type, press, tiles } = await openBox();
    // The index tells where the sending stopped: a.txt at 0 had gone, b.txt at 1 failed and c.txt
    // was not tried. So a.txt leaves the box and the other two stay, the failed one with a word on
    // it.
    core.answers("sendFiles", { kind: "Stopped", index: 1, error: { kind: "Failed", message: "no" } });
    await pick(page, "a.txt", "b.txt", "c.txt");
    await tiles.nth(2).waitFor();
    await type("caption");
    await press("Enter");
    await tiles.getByText("the file could not be sent").waitFor();
    expect(await tiles.allInnerTexts()).toEqual([
      expect.stringMatching(/b\.txt\s+the file could not be sent/),
      "c.txt",
    ]);
    // The caption is not given back, although two files are left.
    expect((await text()).trim()).toBe("");

    // Counted among the files that remain, so index 1 is c.txt by now. Its 1536 bytes are 1.5 KB
    // against a limit of 1024, which is 1.0 KB.
    core.answers("sendFiles", { kind: "TooLarge", limit: 1024, oversized: [{ index: 1, size: 1536 }] });
    await type("again");
    await press("Enter");
    await tiles.getByText("the file is 1.5 KB and the server takes at most 1.0 KB").waitFor();
    expect(await tiles.allInnerTexts()).toEqual(["b.txt", expect.stringContaining("1.5 KB")]);
    // Here no file was sent at all, so the text stays too.
    expect(await text()).toBe("again");
  });

  test("stay with a command that sends none", async () => {
    const { core, page, text, type, press, tiles, toast } = await openBox();
    core.answers("sendFiles", { kind: "Refused", command: "Msg", reason: "WithFiles" });
    await pick(page, "a.txt");
    await tiles.first().waitFor();
    await type("/msg Jonas I quit");
    await press("Enter");
    await toast("/msg can't go with files. Nothing was sent.");
    expect([await text(), await tiles.count()]).toEqual(["/msg Jonas I quit", 1]);
  });

  test("that can't be read leave the box with those they came with; others that can't be sent stay there", async () => {
    const { core, page, text, type, press, tiles, replyBar, toast } = await openBox();
    await reply(page);
    await type("look");
    await page.evaluate(() => {
      // The usual method is kept aside, since only one file is to fail. The replacement is a
      // `function` and no arrow because it needs the file as its `this`.
      const { arrayBuffer } = File.prototype;
      File.prototype.arrayBuffer = function () {
        return this.name === "gone.txt" ? Promise.reject(new Error("it was moved away")) : arrayBuffer.call(this);
      };
    });
    // Two choices on purpose: b.txt comes together with the file that can't be read and goes with
    // it, while a.txt was chosen earlier and stays.
    await pick(page, "a.txt");
    await pick(page, "b.txt", "gone.txt");
    await toast("gone.txt: the file could not be read.");
    expect(await tiles.allInnerTexts()).toEqual(["a.txt"]);

    core.refuses("sendFiles", "Store");
    await press("Enter");
    await toast("The files could not be sent.");
    expect([await tiles.count(), await text(), await replyBar.count()]).toEqual([1, "look", 1]);
    core.answers("sendFiles", { kind: "Sent" });
    await press("Enter");
    await tiles.first().waitFor({ state: "detached" });
    // The second request carries the reply again, so the failed first one had not used it up.
    expect(core.sent("sendFiles")[1]?.[3]).toMatchObject({ itemId: expect.any(String) });
  });

  test("above the server's limit are not taken, and all are named as their letters stand", async () => {
    const { core, page, tiles, toast } = await openBox();
    // The unseen mark takes 3 bytes in UTF-8. The first name comes to 5 + 3 + 8 = 16 bytes and is
    // above the limit, the second to 1 + 3 + 4 = 8 and is taken.
    core.answers("uploadLimit", 10);
    // What follows such a mark runs the other way: a program could look like a picture.
    await pick(page, "long-\u202Ename.txt", "a\u202E.txt");
    await toast("long-name.txt: the file is 16 B and the server takes at most 10 B");
    // The tile shows the name without the mark, as the toast does.
    expect(await tiles.allInnerTexts()).toEqual(["a.txt"]);
  });

  test("stand there at once, and go with an Enter that comes before they are read", async () => {
    const { core, page, tiles, type, press } = await openBox();
    // With the question for the limit open the files are not ready to go. The tile and the Enter
    // both have to come before its answer.
    const asking = core.holds("uploadLimit");
    const sending = core.holds("sendFiles");
    await pick(page, "a.txt");
    const { answer } = await asking;
    await tiles.first().waitFor();
    await type("look");
    await press("Enter");
    // Undefined stands for no limit, and with it the sending begins that Enter had asked for.
    answer(undefined);
    const { args } = await sending;
    expect([args[1].map(({ name }) => name), args[2]]).toEqual([["a.txt"], "look"]);
  });

  test("take only their own text out of the box when the reader writes on before they have gone", async () => {
    const { core, page, tiles, text, type, press } = await openBox();
    const sending = core.holds("sendFiles");
    await pick(page, "a.txt");
    await type("look");
    await press("Enter");
    const { answer } = await sending;
    await type(" and then");
    answer({ kind: "Sent" });
    await tiles.first().waitFor({ state: "detached" });
    // "look and then" stood in the box. Just the sent "look" is taken out, along with the blank
    // behind it.
    expect(await text()).toBe("and then");
    await type(" this");
    core.answers("sendMarkdown", { kind: "Sent" });
    await press("Enter");
    expect((await core.asked("sendMarkdown"))[1]).toBe("and then this");

    const next = core.holds("sendFiles");
    await pick(page, "b.txt");
    await type("a first try");
    await press("Enter");
    const { answer: end } = await next;
    // Replaces the sent caption altogether. Nothing of it is left to take out, so the new words
    // must stay whole.
    await press("Control+a");
    await type("other words");
    end({ kind: "Sent" });
    await tiles.first().waitFor({ state: "detached" });
    expect(await text()).toBe("other words");
  });

  test("leave a word alone that is being composed as they go, and take their text out of the box after it", async () => {
    const { core, page, tiles, text, type, press } = await openBox();
    // Playwright's keyboard can't compose, so the test speaks to the engine through the DevTools
    // protocol.
    const engine = await page.context().newCDPSession(page);
    const compose = (word: string) =>
      engine.send("Input.imeSetComposition", { text: word, selectionStart: word.length, selectionEnd: word.length });
    // Three ways to go on after the composed word is done: wait, send it, or leave the room. The
    // caption has to be out of the text in each case.
    const ends = [
      () => expect.poll(text).toBe("日本"),
      () => press("Enter"),
      () => page.getByRole("button", { name: rooms.harvest.displayName }).click(),
    ];
    core.answers("sendMarkdown", { kind: "Sent" });
    for (const end of ends) {
      const sending = core.holds("sendFiles");
      await pick(page, "a.txt");
      // Replaces what the round before has left in the box.
      await press("Control+a");
      await type("look");
      await press("Enter");
      const { answer } = await sending;
      await compose("にほ");
      answer({ kind: "Sent" });
      await tiles.first().waitFor({ state: "detached" });
      // The files have gone, but the composition goes on. To change the text under it could break
      // it off, so the caption has to wait until the word is entered.
      await compose("にほん");
      await engine.send("Input.insertText", { text: "日本" });
      await end();
    }
    // Of the three rounds just the one with Enter sends a message, and that has no "look" before
    // it.
    expect(core.sent("sendMarkdown").map(([, markdown]) => markdown)).toEqual(["日本"]);
    await expect.poll(() => core.sent("keepDraft").at(-1)).toEqual([KEY, "日本"]);
  });

  test.each(["look", ""])(
    "let the text follow them that was entered before they had gone, behind %j",
    async (words) => {
      const { core, page, tiles, text, type, press } = await openBox(
        livelyAccount().answers("sendMarkdown", { kind: "Sent" }),
      );
      const sending = core.holds("sendFiles");
      core.answers("sendMarkdown", { kind: "Sent" });
      await pick(page, "a.txt");
      await type(words);
      await press("Enter");
      const { answer } = await sending;
      // Both are entered while the files are still open, so they have to wait in their order. The
      // check a few lines on shows that none goes out before the core has answered.
      for (const later of [" and then", "this"]) {
        await type(later);
        await press("Enter");
      }
      await type(" la");
      expect(core.sent("sendMarkdown")).toEqual([]);
      answer({ kind: "Sent" });
      await core.asked("sendMarkdown", 2);
      expect(core.sent("sendMarkdown").map(([, markdown]) => markdown)).toEqual(["and then", "this"]);
      await tiles.first().waitFor({ state: "detached" });
      // The word is written in two halves around the sending of the others: " la" before and "ter"
      // after. It may neither be sent with them nor lose its place in the box.
      await type("ter");
      expect(await text()).toBe("later");
      await vi.waitFor(() => expect(core.sent("keepDraft").at(-1)).toEqual([KEY, "later"]));
    },
  );

  test.each([1, 1.25])("leave the text its place in a low window, zoomed by %f", async (zoom) => {
    // Zoom leaves fewer CSS pixels: at 1.25 the page has 0.8 of the width and of the height.
    const size = { width: LEAST_SIZE.width / zoom, height: LEAST_SIZE.height / zoom };
    const { page, field, type, press, tiles } = await openBox(livelyAccount(), size);
    await reply(page);
    await pick(page, "a.txt");
    await tiles.first().waitFor();
    // Eight line breaks, so the text lands on the ninth line, more than the low window can show
    // along with the reply and the file.
    for (let line = 1; line < 9; line++) await press("Shift+Enter");
    await type("the end");
    // With no such text on the page the defaults give a height of zero, and the next check fails.
    const { y = 0, height = 0 } = (await field.getByText("the end").boundingBox()) ?? {};
    expect(height).toBeGreaterThan(0);
    expect(y + height).toBeLessThan(size.height);
    expect(await field.locator("xpath=ancestor::*[@data-bar]").evaluate((box) => box.clientHeight)).toBeGreaterThan(24);
  });

  test("can be pasted and dropped; a paste of both leaves the text out", async () => {
    const { page, text, tiles } = await openBox();
    await page.evaluate(() => {
      // The field may be another one by now: the editor takes the first one's place, and its focus.
      const element = document.activeElement ?? document.body;
      const files = new DataTransfer();
      files.items.add(new File(["x"], "pasted.txt", { type: "text/plain" }));
      files.setData("text/plain", "words");
      const options = { bubbles: true, cancelable: true };
      element.dispatchEvent(new ClipboardEvent("paste", { clipboardData: files, ...options }));
      // An accepted drag is one whose event was cancelled, for which `dispatchEvent` returns
      // false. The drop is sent only after that, as an engine would do.
      const drag = (type: string) => new DragEvent(type, { dataTransfer: files, ...options });
      // A pointer that comes to rest right as it enters an element tells no more before the drop.
      if (!element.dispatchEvent(drag("dragenter"))) element.dispatchEvent(drag("drop"));
    });
    // The second tile proves both ways, as the paste and the drop bring one file each.
    await tiles.nth(1).waitFor();
    expect((await text()).trim()).toBe("");
  });

  test.each([
    ["<table><tr><td>a</td><td>b</td></tr></table>", "a\tb", 0],
    ['<img src="https://example.org/a.png">', "", 1],
  ])("are taken from a paste where they are no mere picture of its words: %s", async (html, written, staged) => {
    const { page, text, tiles } = await openBox();
    // The plain field that stands there first leaves a paste to the engine, which does nothing for a made one.
    await page.locator(".ProseMirror:focus").waitFor();
    await page.evaluate((rich) => {
      const clipboardData = new DataTransfer();
      // The picture and the plain text are the same in both rows, so the HTML alone decides: with
      // a table the words are pasted and no file is taken, with a lone image the file is.
      clipboardData.items.add(new File(["x"], "image.png", { type: "image/png" }));
      clipboardData.setData("text/plain", "a\tb");
      clipboardData.setData("text/html", rich);
      const paste = new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true });
      document.activeElement?.dispatchEvent(paste);
    }, html);
    await settled(page);
    expect([(await text()).trim(), await tiles.count()]).toEqual([written, staged]);
  });

  test("can be dropped anywhere on the messages, and go with the next Enter", async () => {
    const { core, page, tiles, press } = await openBox();
    // Takes the focus out of the box, so that the Enter at the end proves that the drop has
    // brought it back.
    await page.getByRole("button", { name: "Settings", exact: true }).focus();
    const message = page.getByRole("list", { name: "Messages in seedlings" }).getByRole("listitem").last();
    const drag = (...types: string[]) =>
      message.evaluate((element, steps) => {
        const dataTransfer = new DataTransfer();
        dataTransfer.items.add(new File(["x"], "dropped.txt", { type: "text/plain" }));
        // The events are all sent before the results are judged: `every` alone would stop at the
        // first one that was not cancelled.
        return steps
          .map((type) => element.dispatchEvent(new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true })))
          .every((isLeftToEngine) => !isLeftToEngine);
      }, types);
    expect(await drag("dragenter", "dragover")).toBe(true);
    const offer = page.getByText("Drop to add to your message");
    await offer.waitFor();
    await drag("drop");
    await tiles.first().waitFor();
    expect(await offer.count()).toBe(0);
    const sending = core.holds("sendFiles");
    // Pressed without a click into the box and without a word: the file alone is enough to send.
    await press("Enter");
    await sending;
  });
});

test("a toast stands beside a text of several lines, not over it", async () => {
  const { core, page, field, type, press } = await openBox();
  core.refuses("sendMarkdown", "Store");
  await type("one");
  for (let line = 0; line < 8; line += 1) await press("Shift+Enter");
  await type("ten");
  // The text comes back with the toast, which goes after four seconds.
  await press("Enter");
  const toast = page.getByRole("status").getByText("The message could not be sent.");
  await toast.waitFor();
  // Measured anew at each poll, as the toast may still be moving and the box grows again when its
  // text returns.
  const boxes = async () => [await toast.boundingBox(), await field.boundingBox()];
  await expect
    .poll(async () => {
      const [above, below] = await boxes();
      // The toast's lower edge has to lie above the field's upper one.
      return above && below && above.y > 100 && above.y + above.height < below.y;
    })
    .toBe(true);
});

describe("the box's keys", () => {
  test("Escape leaves the reply, and only then reaches the window", async () => {
    const { core, page, press, type, replyBar } = await openBox();
    core.answers("completions", [{ kind: "RoomMention" }]);
    await reply(page);
    await type("@");
    const card = page.getByRole("region", { name: "Completions" });
    await card.waitFor();
    // The innermost thing goes first: this press closes the card and leaves the reply, the next
    // one takes the reply. Neither may get through to the window, where Escape marks as read.
    await press("Escape");
    expect([await card.count(), await replyBar.count()]).toEqual([0, 1]);
    await press("Escape");
    expect([await replyBar.count(), core.sent("markRead")]).toEqual([0, []]);
  });

  test("ArrowUp edits the last message, but only from an empty box", async () => {
    const { core, page, type, press } = await openBox();
    await untilDrafted({ core, page });
    // A blank can't be seen, but the box is not empty with it, so ArrowUp has to stay a caret key.
    await type(" ");
    await press("ArrowUp");
    await press("Control+a");
    await press("Backspace");
    // The first notice was for the blank, the second is for the emptied box. Once it has come, an
    // edit that the earlier ArrowUp had started would have shown up as well.
    expect(await core.asked("keepDraft", 2)).toEqual([KEY, ""]);
    expect(core.sent("lastEditable")).toEqual([]);
    await press("ArrowUp");
    expect(await core.asked("lastEditable")).toEqual([KEY]);
  });
});

test("the reply bar is as round as the box that it stands on", async () => {
  const { page, replyBar } = await openBox();
  await reply(page);
  // Changes the shared measure to an unusual value, so that the check fails for a radius that is
  // written out and not taken from it.
  await page.evaluate(() => document.documentElement.style.setProperty("--radius-medium", "3px"));
  expect(await replyBar.evaluate((bar) => getComputedStyle(bar).borderRadius)).toBe("3px 3px 0px 0px");
});

test("the reply's mention follows the reader's setting, which is shown once it is kept", async () => {
  const { core, page, field, type, press, replyBar, toast } = await openBox();
  await reply(page);
  // The first press fails. The button may not show the new state on trust, as the later wait for
  // "@ OFF" has to follow from the second press.
  core.refuses("setSetting", "Store");
  await replyBar.getByRole("button", { name: "@ ON" }).click();
  await toast("The setting could not be kept.");
  core.answers("setSetting", undefined).answers("sendMarkdown", { kind: "Sent" });
  // By the keyboard alone.
  await replyBar.getByRole("button", { name: "Cancel Reply" }).focus();
  // The mention button comes right before the one for cancelling, so one step back reaches it.
  await press("Shift+Tab");
  await press("Enter");
  await replyBar.getByRole("button", { name: "@ OFF" }).waitFor();
  await field.focus();
  await type("quietly");
  await press("Enter");
  expect((await core.asked("sendMarkdown"))[2]).toMatchObject({ mentionsAuthor: false });
});

test("says who is typing in the room, and moves its dots only in the window in use", async () => {
  const { core, page, type, press } = await openBox(
    livelyAccount().answers("completions", [{ kind: "Emoji", emoji: "🍅", shortcode: "tomato" }]),
  );
  const line = page.getByRole("status", { name: "Typing" });
  // Feeds the whole list of those who type, so a call without names means that nobody does any
  // more.
  const typing = (...names: string[]) =>
    core.feeds(
      "typing",
      names.map((name) => ({ userId: `@${name}:talvero.test`, name })),
    );
  typing("Priya", "Kofi");
  await line.getByText("Priya and Kofi are typing…").waitFor();
  await type(":to");
  // The completions take the line's place, but it is merely hidden and returns when Escape closes
  // them. With nobody typing it is gone from the page, which the end of the test checks.
  await line.waitFor({ state: "hidden" });
  await press("Escape");
  await line.waitFor();
  const moving = () => line.evaluate((element) => element.getAnimations({ subtree: true }).length);
  // One animation for each of the three dots.
  expect(await moving()).toBe(3);
  await page.evaluate(() => {
    // The page is told that it has lost the focus without really losing it: the answer of
    // `hasFocus` is replaced and the event sent by hand.
    document.hasFocus = () => false;
    window.dispatchEvent(new Event("blur"));
  });
  await vi.waitFor(async () => expect(await moving()).toBe(0));
  // Two are named, three are not: from there on the line says "Several people".
  typing("Priya", "Kofi", "Léa");
  await line.getByText("Several people are typing…").waitFor();
  typing();
  await line.waitFor({ state: "detached" });
});

test("a box of thousands of lines takes no longer to style than as many lines in small boxes", async () => {
  const { page } = await openBox();
  const [together, apart] = await page.evaluate(() => {
    const timeOf = (boxes: number, lines: number): number => {
      const all = document.createElement("div");
      all.innerHTML = `<div>${"<p><br></p>".repeat(lines)}</div>`.repeat(boxes);
      // Looked for here: the editor takes the plain field's place at any moment.
      document.querySelector('[role="textbox"]')?.after(all);
      // Only the styling is timed, not the building: reading a computed value makes the engine
      // work out the pending styles.
      const start = performance.now();
      void getComputedStyle(all).color;
      const took = performance.now() - start;
      all.remove();
      return took;
    };
    // The machine has other things to do, too.
    const best = (boxes: number, lines: number): number =>
      Math.min(...Array.from({ length: 5 }, () => timeOf(boxes, lines)));
    // Both have 20,000 lines, in one box or in 200 of 100. If each line looked at all those before
    // it, the single box would need some 200 million looks against 1 million, about 200 times as
    // many.
    return [best(1, 20_000), best(200, 100)] as const;
  });
  // Well below that factor of 200, yet with room for the noise of a busy machine.
  expect(together / apart, "some style looks for each line at all those before it").toBeLessThan(6);
});

test("a press beside the text's line or a button puts the caret into it", async () => {
  const { page, field, text, type } = await openBox();
  // Not in the moment in which the editor takes the plain field's place.
  await page.locator(".ProseMirror:focus").waitFor();
  await type("to the boat");
  // The presses have to bring the focus back themselves, so it is taken away first.
  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  const { x = 0, y = 0, height = 0 } = (await field.boundingBox()) ?? {};
  // Twelve pixels above the text and near its left edge, so the caret goes to the start and "down
  // " lands before the rest. The second press, below and far to the right, puts it at the end.
  await page.mouse.click(x + 1, y - 12);
  await type("down ");
  await page.mouse.click(x + 300, y + height + 12);
  await type(" at nine");
  expect((await text()).trim()).toBe("down to the boat at nine");

  await page.evaluate(() => (document.activeElement as HTMLElement).blur());
  const emoji = await page.getByRole("button", { name: "Select emoji" }).boundingBox();
  // Eight pixels above the button, in the strip around it, which takes presses for the text as
  // well.
  await page.mouse.click(emoji?.x ?? 0, (emoji?.y ?? 0) - 8);
  await type("!");
  expect((await text()).trim()).toBe("down to the boat at nine!");
});

test("a press on the send button leaves the caret in the box, also while there is nothing to send", async () => {
  const { core, page, text, type } = await openBox();
  const send = page.getByRole("button", { name: "Send Message" });
  expect(await send.isDisabled()).toBe(true);
  // Forced, since Playwright would otherwise wait for the button to be enabled. The word typed
  // next shows that the press did not take the focus.
  await send.click({ force: true });
  await type("yes");
  expect(await text()).toBe("yes");
  core.answers("sendMarkdown", { kind: "Sent" });
  await send.click();
  await core.asked("sendMarkdown");
  // Again without a click into the box: the caret is still there after the message has been sent
  // with the mouse.
  await type("and no");
  expect(await text()).toBe("and no");
});

test("a press on the emoji button opens the picker also when the button's face comes under it", async () => {
  const { core, page } = await openBox();
  const reading = core.holds("emojiSections");
  const button = page.getByRole("button", { name: "Select emoji" });
  // Already the pointer over the button makes the page ask for the emoji, whose first answer
  // changes the button's face.
  await button.hover();
  const { answer } = await reading;
  // Press and release are split so that the face changes between them. The press begins on the old
  // face and ends on the new one, and the two must still make one click on the button.
  await page.mouse.down();
  answer([{ category: "People", emoji: [{ emoji: "😀", name: "grinning face" }] }]);
  await button.getByText("😀").waitFor();
  await page.mouse.up();
  await page.getByRole("dialog", { name: "Emoji" }).waitFor();
});
