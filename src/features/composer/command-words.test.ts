/*
 * Checks the exact sentence that `refusalText` gives for a command and the reason of its refusal.
 */
import { expect, test } from "vitest";
import type { CommandRefusal } from "../../shared/core-port/composing.ts";
import type { ComposerCommand } from "../../shared/slash-commands.ts";
import { refusalText } from "./command-words.ts";

// Two reasons stand here twice, as their words hang on the command too: "NotAllowed" differs for
// Ban and TableFlip, "NotInRoom" for Unban and Msg.
test.each<[ComposerCommand, CommandRefusal["reason"], string]>([
  ["Me", "NeedsText", "/me needs a text after it."],
  ["Ban", "NotAllowed", "You may not do that here."],
  ["TableFlip", "NotAllowed", "You can't use /tableflip in this room."],
  ["Kick", "NoPerson", "Name a person after the command."],
  ["Msg", "WithFiles", "/msg can't go with files. Nothing was sent."],
  ["Unban", "NotInRoom", "Kofi is not banned here."],
  ["Msg", "NotInRoom", "Kofi is not in this room."],
  ["Msg", "SeveralPeople", "Several people are called Kofi. Mention the one you mean."],
  [
    "Msg",
    "Mistyped",
    "/mgs is no command, so nothing was sent. Did you mean /msg? To send it as text, put a space before it.",
  ],
])("%s refused as %s: %s", (command, reason, words) => {
  // Person and typed word are passed in each row, also where the sentence has no use for them.
  expect(refusalText({ kind: "Refused", command, reason, person: "Kofi", typed: "mgs" })).toBe(words);
});
