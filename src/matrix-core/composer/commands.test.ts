/*
 * Follows text from the message box through the reading of slash commands to what a room shows.
 * The first tests feed tables of strings to the parsers for command names, slips and people's
 * names; two more compare documents as markdown, before and after emoticons are turned or a
 * spoiler is laid over them. The others open an offline room, send, caption or edit through its
 * composer and compare the rows that result. Each of these closes its room at the end.
 */
import { expect, test } from "vitest";
import { PERMALINK_PREFIX } from "../../shared/markup/document.ts";
import { documentOfMarkdown } from "../../shared/markup/reader.ts";
import { markdownOf } from "../../shared/markup/writer.ts";
import { commandOf } from "../../shared/slash-commands.ts";
import { said as adaSays, offlineRoom } from "../../testing/offline-room.ts";
import { answer } from "../../testing/plain-session.ts";
import { marked } from "../text/marked.ts";
import { mistyped, namedPerson } from "./commands.ts";
import { withEmoticons } from "./emoticons.ts";

// Capitals don't matter, and a mention or link may follow the name without a blank. A path such as
// "/usr/bin/env" and an unknown name give undefined, so they stay plain text.
test.each([
  ["/me waves", { command: "Me", rest: "waves" }],
  ["/shrug", { command: "Shrug", rest: "" }],
  ["/Me waves", { command: "Me", rest: "waves" }],
  ["/spoiler two\nlines", { command: "Spoiler", rest: "two\nlines" }],
  ["/msg@ada I quit", { command: "Msg", rest: "@ada I quit" }],
  [
    "/msg[Ada](https://matrix.to/#/@ada:a.org) I quit",
    { command: "Msg", rest: "[Ada](https://matrix.to/#/@ada:a.org) I quit" },
  ],
  ["/usr/bin/env", undefined],
  ["/meow", undefined],
  ["say /me", undefined],
])("%j is read as a command, or is plain text", (text, command) => {
  expect(commandOf(text)).toEqual(command);
});

// A slip is one letter too many, too few, changed, or two swapped: "mgs" and "msg" share "m", and
// the remaining "gs" is "sg" turned round. "DM" counts as another chat's name for the command. A
// slip needs words after it and the slash at the very start, since "/mgs" alone gives nothing
// away.
test.each([
  ["/mgs Ben I quit", "Msg"],
  ["/mssg Ben I quit", "Msg"],
  ["/ms@ben I quit", "Msg"],
  ["/DM Ben I quit", "Msg"],
  ["/spolier she dies", "Spoiler"],
  ["/spoilers she dies", "Spoiler"],
  ["/msg Ben I quit", undefined],
  ["/mgs", undefined],
  [" /mgs Ben I quit", undefined],
  ["/tmp is full", undefined],
  ["/spoken words", undefined],
])("%j is a slip for %s", (text, command) => {
  expect(mistyped(text)?.command).toBe(command);
});

/**
 * The names are chosen to collide: "Ann" begins "Ann Lee", "Bo" is one person's display name and
 * the start of another's id, and "Noé" and "Noe" differ by an accent only. The star in "st*r" is
 * escaped when the box writes the name down.
 */
const people = [
  { userId: "@ann:a.org", displayName: "Ann" },
  { userId: "@anna:a.org", displayName: "Ann Lee" },
  { userId: "@bo:a.org", displayName: "Robert" },
  { userId: "@eve:b.org", displayName: "Bo" },
  { userId: "@kim:a.org", displayName: "st*r" },
  { userId: "@l1:a.org", displayName: "Léa" },
  { userId: "@l2:a.org", displayName: "Noé" },
  { userId: "@l3:a.org", displayName: "Noe" },
];
test.each([
  ["", { reason: "NoPerson" }],
  ["Ann was rude", { userId: "@ann:a.org", rest: "was rude" }],
  ["ann lee was rude", { userId: "@anna:a.org", rest: "was rude" }],
  ["@anna", { userId: "@anna:a.org", rest: "" }],
  ["Anne", { reason: "NotInRoom", person: "Anne" }],
  ["st\\*r bye", { userId: "@kim:a.org", rest: "bye" }],
  ["st\\*rs", { reason: "NotInRoom", person: "st*rs" }],
  ["lea was rude", { userId: "@l1:a.org", rest: "was rude" }],
  ["le\u0301a was rude", { userId: "@l1:a.org", rest: "was rude" }],
  ["leander", { reason: "NotInRoom", person: "leander" }],
  ["noé", { userId: "@l2:a.org", rest: "" }],
  ["noe", { userId: "@l3:a.org", rest: "" }],
  ["Bo the door's code", { reason: "SeveralPeople", person: "Bo" }],
  ["@bob:b.org  spam", { userId: "@bob:b.org", rest: "spam" }],
  [`[Ann](${PERMALINK_PREFIX}@ann:a.org) bye`, { userId: "@ann:a.org", rest: "bye" }],
])("%j names somebody first", (text, person) => {
  expect(namedPerson(text, people)).toEqual(person);
});

test("words about one person are sent to nobody whose name begins like another's", () => {
  // With the third argument set, a shorter match by somebody else is enough for doubt. "Ann Lee"
  // reaches 7 letters and "Ann" 3, so these could be words to Ann about Lee, and the shorter name
  // is reported.
  expect(namedPerson("Ann Lee was rude", people, true)).toEqual({ reason: "SeveralPeople", person: "Ann" });
  expect(namedPerson("Ann was rude", people, true)).toEqual({ userId: "@ann:a.org", rest: "was rude" });
});

test("words for a friend go to nobody in the room who has their name", async () => {
  const room = offlineRoom();
  answer(room.context, { members: async () => [] });
  const box = (await room.open()).timeline.composer();
  room.befriend("@b:elsewhere", "Ben Ode");
  const content = { membership: "join", displayname: "Ben Ode" };
  // Somebody in the room bears the same display name as the friend, who is known under another id.
  // The name can't tell the two apart, so the command is refused and neither is picked.
  room.context.rooms.setState(room.room, { ...adaSays(""), type: "m.room.member", state_key: "@eve:test", content });
  const refused = { kind: "Refused", command: "Msg", reason: "SeveralPeople", person: "Ben Ode" };
  expect(await box.send("/msg Ben Ode I quit")).toEqual(refused);
  await room.close();
});

// Quoted and bold text is changed too, but ":)" stays in code and where a letter touches it, as in
// "a:)".
test("emoticons turn into emoji where they stand alone, and never in code", () => {
  const document = documentOfMarkdown("> hi :)\n**:)** a:) `:)`");
  const turned = withEmoticons(document, (text) => (text === ":)" ? "🙂" : undefined));
  expect(markdownOf(turned)).toBe("> hi 🙂\n**🙂** a:) `:)`");
  // The third argument is the document before the edit. An emoticon that took the place of an
  // emoji was put back on purpose and stays, and one that was there before stays as well. The
  // lookup here answers every text with an emoji, so whatever stays does so because of that
  // earlier document.
  const edited = (before: string, text: string) =>
    markdownOf(withEmoticons(documentOfMarkdown(text), () => "🙂", documentOfMarkdown(before)));
  expect(edited("hi 🙂", "hi :)"), "put back").toBe("hi :)");
  expect(edited("hi :)", "hi :) :D"), "only the new one").toBe("hi :) 🙂");
});

// The code marks and the inner spoiler give way to one cover over the line, and the code block
// becomes a covered line. Bold and the quote remain.
test("a spoiler hides all that was written, code and hidden words in it too", () => {
  const document = marked(documentOfMarkdown("she ||dies|| in `42`\n> **soon**\n```\nend\n```"), "spoiler");
  expect(markdownOf(document)).toBe("||she dies in 42||\n> **||soon||**\n||end||");
});

test("each command that sends something sends what it says, and a slash before another word is plain text", async () => {
  const room = offlineRoom();
  const chat = await room.open();
  const box = chat.timeline.composer();
  for (const text of ["/me waves", "/spoiler she dies", "/Shrug why not", "/unflip", "/shrugs it off"]) {
    expect(await box.send(text)).toEqual({ kind: "Sent" });
  }
  // "/mgs" is refused because its words may be meant for one person, while "/shrugs" goes out as
  // written, as a shrug hides nothing. The caption of a file passes the same check.
  const slip = { kind: "Refused", command: "Msg", reason: "Mistyped", typed: "mgs" };
  expect(await box.send("/mgs Ada I quit")).toEqual(slip);
  expect(await box.sendFiles([{ bytes: new Uint8Array(3), name: "a.bin", mimeType: "" }], "/mgs Ada this")).toEqual(
    slip,
  );
  // Seven sendings were tried and five rows are expected: the two refused ones leave no message
  // behind.
  const sent = chat.rows().filter(({ kind }) => kind === "Message");
  expect(sent.map(({ body, isEmote, rich }) => [body, isEmote, rich[0]?.runs[0]?.spoiler === true])).toEqual([
    ["waves", true, false],
    ["she dies", false, true],
    ["why not ¯\\_(ツ)_/¯", false, false],
    ["┬─┬ノ( º _ ºノ)", false, false],
    ["/shrugs it off", false, false],
  ]);
  await room.close();
});

test("a command shapes a caption or an edit as it does a message, and one that does more is never said there", async () => {
  const room = offlineRoom();
  const { timeline, rows, find } = await room.open();
  const box = timeline.composer();
  const file = { bytes: new Uint8Array(3), name: "a.bin", mimeType: "" };
  // Gives for each message its body, whether it is an emote, and whether its first run is italic
  // or hidden.
  const said = () =>
    rows().flatMap(({ kind, body, isEmote, rich }) => {
      const run = rich[0]?.runs[0];
      return kind === "Message" ? [[body, isEmote, run?.italic === true, run?.spoiler === true]] : [];
    });
  // A caption with "/me" comes out in italics and not as an emote, whereas the edit further down
  // does become an emote.
  await box.sendFiles([file], "/me waves");
  await box.sendFiles([file], "/spoiler she dies");
  await box.sendFiles([file], "/shrug why not");
  // A command that does more than shape text is refused beside files, whatever follows it.
  // "/spoiler " could shape the caption but has nothing to cover, hence the other reason.
  for (const [text, command, reason] of [
    ["/msg @ada:test I quit", "Msg", "WithFiles"],
    ["/Leave", "Leave", "WithFiles"],
    ["/spoiler ", "Spoiler", "NeedsText"],
  ]) {
    expect(await box.sendFiles([file], text ?? "")).toEqual({ kind: "Refused", command, reason });
  }
  room.take({ event: adaSays("hello", { sender: "@kim:test" }) });
  const { itemId } = find("hello");
  await expect(box.edit(itemId, "/msg @ada:test I quit")).rejects.toMatchObject({ kind: "DoesMore" });
  expect(said()).toEqual([
    ["hello", false, false, false],
    ["waves", false, true, false],
    ["she dies", false, false, true],
    ["why not ¯\\_(ツ)_/¯", false, false, false],
  ]);
  // The edit isn't awaited here; its row is polled for while it may still be under way. The catch
  // keeps a failure, such as one from closing the room, from becoming an unhandled rejection, and
  // the promise is awaited once the room is closed.
  const editing = box.edit(itemId, "/me says hello").catch(() => undefined);
  await expect.poll(() => said().find(([body]) => body === "says hello")).toEqual(["says hello", true, false, false]);
  await room.close();
  await editing;
});

test("a room that a text mentions can be found by people of other homeservers too", async () => {
  const room = offlineRoom();
  const { timeline, rows } = await room.open();
  // The link goes in without a server and comes out with "?via=test", and its label becomes the
  // room's name with "#".
  await timeline.composer().send(`see [general](${PERMALINK_PREFIX}${room.roomId})`);
  const link = `${PERMALINK_PREFIX}${room.roomId}?via=test`;
  expect(rows().at(-1)?.rich[0]?.runs.at(-1)).toMatchObject({ text: "#general", link });
  // The way back: the text to edit is read from the HTML, drops the "#" from the label and keeps
  // the "via" part, so saving it unchanged loses nothing.
  const mine = adaSays("", {
    sender: "@kim:test",
    content: { format: "org.matrix.custom.html", formatted_body: `<a href="${link}">#general</a>` },
  });
  room.take({ event: mine });
  expect(await timeline.editTextOf(mine.event_id)).toBe(`[general](${link})`);
  await room.close();
});
