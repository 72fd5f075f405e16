/*
 * Drives the message box of a logged-in session against a homeserver that the test setup provides.
 * The first test takes one box through refusals, commands, sending, completions and drafts in a
 * single room; later steps need the messages sent and the rights given before them. The second
 * checks that a draft kept for a person moves into the conversation that is then opened with them.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, inject, onTestFinished, test } from "vitest";
import { coreFolder } from "../../testing/core-run.ts";
import { newAccount } from "../../testing/homeserver.ts";
import { openMessages } from "../../testing/open-messages.ts";
import { until } from "../../testing/plain-session.ts";

const closers: (() => Promise<void>)[] = [];
afterEach(async () => {
  // `splice(0)` takes all entries out at once, so no session is closed again after the next test.
  for (const close of closers.splice(0)) await close();
});

test("the message box runs commands, completes words and keeps its text to itself", async () => {
  const [kim, ada] = await Promise.all([
    newAccount(inject("homeserver"), "kim"),
    newAccount(inject("homeserver"), "ada"),
  ]);
  await Promise.all([kim.setDisplayName("Kim"), ada.setDisplayName("Ada Lovelace")]);
  const room = await ada.createRoom({ open: true });
  await kim.join(room);
  await ada.say(room, "hello");
  const { follow, sync, close, context, draft, keepDraft } = openMessages(kim);
  closers.push(close);
  await sync();
  const chat = await follow(room);
  const box = chat.timeline.composer();

  expect(await box.send("  \n ")).toEqual({ kind: "Blank" });
  expect(await box.send("/leave")).toEqual({ kind: "Leave" });
  expect(await box.send("/me")).toEqual({ kind: "Refused", command: "Me", reason: "NeedsText" });
  // The right is checked before the name is looked up, so this refusal names no person.
  expect(await box.send("/kick Ada")).toEqual({ kind: "Refused", command: "Kick", reason: "NotAllowed" });
  expect(await box.send("/msg Nobody hi")).toMatchObject({ kind: "Refused", reason: "NotInRoom", person: "Nobody" });
  await box.send("/spoiler she **dies**");
  await box.send("/me waves");
  // Waits until the emote is no local echo any more. It was sent after the spoiler, which
  // therefore stands right before it.
  const rows = await chat.reach((found) => found.at(-1)?.isEmote === true && found.at(-1)?.isLocalEcho === false);
  expect(rows.at(-1)).toMatchObject({ body: "waves" });
  expect(rows.at(-2)?.rich[0]?.runs).toMatchObject([
    { text: "she ", spoiler: true },
    { text: "dies", spoiler: true, bold: true },
  ]);

  // To kick, Kim needs the right and has to stand above Ada, hence 100 against 50. The command
  // must wait until this change has come in through the sync.
  await ada.putState(room, "m.room.power_levels", "", { users: { [ada.userId]: 50, [kim.userId]: 100 } });
  const levels = () => context.rooms.stateContent(context.rooms.numberOf(room) ?? 0, "m.room.power_levels");
  await until(levels, ({ users }) => JSON.stringify(users).includes(`"${kim.userId}":100`));
  // Nobody is kicked yet: the box just tells whom and why. The name is found in lower case too,
  // and the reason loses its Markdown.
  expect(await box.send("/kick ada lovelace **2 \\* too** loud")).toEqual({
    kind: "Moderate",
    command: "Kick",
    userId: ada.userId,
    displayName: "Ada Lovelace",
    reason: "2 * too loud",
  });
  expect(await box.send("/unban ada lovelace")).toMatchObject({ kind: "Refused", reason: "NotInRoom" });

  expect(await box.complete("Members", "love")).toMatchObject([{ kind: "Member", userId: ada.userId }]);
  expect(await box.complete("Members", "ro")).toEqual([{ kind: "RoomMention" }]);
  expect(await box.completeBanned("")).toEqual([]);
  expect((await box.complete("Emoji", "thumbsu"))[0]).toMatchObject({ kind: "Emoji", shortcode: "thumbsup" });
  expect((await box.complete("Commands", "")).slice(0, 2)).toMatchObject([
    { section: "FrequentlyUsed" },
    { section: "FrequentlyUsed" },
  ]);

  const key = { roomId: room };
  await keepDraft(key, "a plan that nobody knows");
  expect(await draft(key)).toBe("a plan that nobody knows");
  const folder = context.folder;
  // SQLite may still hold fresh writes in its write-ahead log, so both files are searched.
  for (const file of ["store.db", "store.db-wal"]) {
    expect(readFileSync(join(folder, file)).includes("that nobody knows")).toBe(false);
  }
  // What was typed after the text that is being sent stays.
  const sending = box.send("sent");
  await keepDraft(key, "newer");
  await sending;
  expect(await draft(key)).toBe("newer");
});

test("what was written for somebody before the conversation with them stands in its box", async () => {
  const [kim, ada] = [await newAccount(inject("homeserver"), "kim"), await newAccount(inject("homeserver"), "ada")];
  const folder = coreFolder();
  onTestFinished(folder.remove);
  const core = await (await folder.open()).loginWithPassword(kim.homeserver, kim.userName, kim.password);
  // No conversation exists yet, so the draft is kept under the person's user id in place of a room
  // id.
  await core.keepDraft({ roomId: ada.userId }, "Between us");
  const conversation = { roomId: await core.openDirectMessage(ada.userId) };
  // The second read shows that the first doesn't use the draft up; the third finds nothing left
  // under the user id.
  const read = [
    await core.draft(conversation),
    await core.draft(conversation),
    await core.draft({ roomId: ada.userId }),
  ];
  expect(read).toEqual(["Between us", "Between us", undefined]);
});
