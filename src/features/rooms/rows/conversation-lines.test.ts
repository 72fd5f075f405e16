/*
 * Checks the dot and the second line of a conversation's row together. Each case pairs a room with
 * a map of known people, calls both functions on them and compares the two results as one pair, so
 * that a case fails when either is off.
 */
import { expect, test } from "vitest";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import type { PersonPresence, PresenceState } from "../../../shared/core-port/people.ts";
import { conversation, person, room } from "../../../testing/records.ts";
import { conversationDot, conversationLine } from "./conversation-lines.ts";

const ada = person("Ada");
const ben = person("Ben");
/**
 * Every person named gets the same customStatus; without one the field is left out altogether, not
 * set to undefined.
 */
const people = (
  states: Readonly<Record<string, PresenceState>>,
  customStatus?: PersonPresence["customStatus"],
): ReadonlyMap<string, PersonPresence> =>
  new Map(
    Object.entries(states).map(([userId, state]) => [userId, { userId, state, ...(customStatus && { customStatus }) }]),
  );
const pair = conversation(ada);
/**
 * Two ids are listed but memberCount is 3, so the expected "3 Members" can come from memberCount
 * alone.
 */
const group = room("Hike", { isDm: true, isGroupDm: true, groupMemberIds: [ada.userId, ben.userId], memberCount: 3 });
/**
 * A memberCount of 1 brings out the singular, "1 Member".
 */
const bridged = room("Bridge", { isBridged: true, memberCount: 1 });

test.each<[string, RoomSummary, ReadonlyMap<string, PersonPresence>, string | undefined, string | undefined]>([
  ["nobody known", pair, people({}), undefined, undefined],
  ["the partner there", pair, people({ [ada.userId]: "Idle" }), "Idle", undefined],
  ["words alone", pair, people({ [ada.userId]: "Online" }, { emoji: "", text: "away" }), "Online", "away"],
  ["no words after all", pair, people({ [ada.userId]: "Unknown" }, { emoji: "", text: "" }), undefined, undefined],
  ["a group's best", group, people({ [ada.userId]: "Offline", [ben.userId]: "Idle" }), "Idle", "3 Members"],
  ["a group unknown", group, people({ [ada.userId]: "Unknown" }), undefined, "3 Members"],
  ["a bridged room", bridged, people({ [ada.userId]: "Online" }), undefined, "1 Member"],
])("a conversation's dot and second line with %s", (_, shown, known, dot, line) => {
  expect([conversationDot(shown, known), conversationLine(shown, known)]).toEqual([dot, line]);
});
