/*
 * Pins the exact wording of two text makers: who reacted, and what changed in a room.
 */
import { expect, test } from "vitest";
import type { SystemChange } from "../../../shared/core-port/messages.ts";
import { reactedByText } from "./reacted-by.ts";
import { systemSentence } from "./system-sentence.ts";

// At most three names are spelled out, and the count supplies the rest: two names of 5 leave "3
// others". A count below the number of names, as with two names of 1, adds no others. The long
// name is cut after 48 whole emoji, though each takes two UTF-16 units.
test.each([
  [["Ada"], 1, "reacted by Ada"],
  [["Ada", "Ben"], 2, "reacted by Ada and Ben"],
  [["Ada", "Ben", "Cy"], 3, "reacted by Ada, Ben and Cy"],
  [["Ada", "Ben", "Cy", "Di"], 4, "reacted by Ada, Ben, Cy and 1 other"],
  [["Ada", "Ben"], 5, "reacted by Ada, Ben and 3 others"],
  [["Ada", "Ben"], 1, "reacted by Ada and Ben"],
  [["😀".repeat(100), "Ben"], 2, `reacted by ${"😀".repeat(48)}… and Ben`],
  [[], 1, "reacted by 1 person"],
  [[], 3, "reacted by 3 people"],
])("%j of %i", (names, count, text) => {
  expect(reactedByText(names, count)).toBe(text);
});

test.each<[SystemChange, string]>([
  [{ kind: "Joined", member: "Ben" }, "Ben joined."],
  [{ kind: "Invited", member: "W".repeat(250) }, `Ada invited ${"W".repeat(48)}….`],
  [{ kind: "Declined", member: "Ben" }, "Ben declined the invitation."],
  [{ kind: "Removed", member: "Ben" }, "Ada removed Ben."],
  [{ kind: "Renamed", name: "seeds" }, "Ada changed the channel name: seeds"],
  [{ kind: "Renamed", name: "" }, "Ada removed the channel name."],
  [{ kind: "TopicChanged" }, "Ada removed the channel topic."],
  [{ kind: "Pinned" }, "Ada pinned a message."],
  [{ kind: "Upgraded", earlierRoomId: "!before" }, "Ada moved the conversation here."],
  [{ kind: "MovedOn" }, "Ada moved the conversation to a new room."],
])("%j", (change, line) => {
  const { name, sentence } = systemSentence(change, "Ada");
  // Joined without a space, because the sentence brings its own.
  expect(name + sentence).toBe(line);
});
