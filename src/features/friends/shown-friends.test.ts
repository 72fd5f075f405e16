/*
 * Checks, without a page, the rules that decide which friends a tab shows, which tabs there are
 * and which sentences stand in for missing rows or under a name. Four friends and a presence map
 * that leaves one of them out serve most of the cases.
 */
import { expect, test } from "vitest";
import type { PersonPresence } from "../../shared/core-port/people.ts";
import { person } from "../../testing/records.ts";
import { emptySentenceOf, type FriendsTab, friendStatusLine, offeredTabs, shownFriends } from "./shown-friends.ts";

const friends = ["Ada", "Ben", "Cleo", "Dora"].map((name) => ({ person: person(name), roomId: `!${name}` }));
/**
 * Ada is online, Ben idle and Cleo unknown, while Dora has no entry at all. The Online tab
 * therefore holds Ada and Ben.
 */
const people = new Map(
  (["Online", "Idle", "Unknown"] as const).map((state, index): [string, PersonPresence] => {
    const userId = friends[index]?.person.userId ?? "";
    return [userId, { userId, state }];
  }),
);

test.each<[FriendsTab, string, string[]]>([
  ["Online", "", ["Ada", "Ben"]],
  ["All", "  ", ["Ada", "Ben", "Cleo", "Dora"]],
  ["All", " DO", ["Dora"]],
  ["All", "@cleo:TALVERO", ["Cleo"]],
  ["Online", "cleo", []],
])("the tab %s shows, for the words '%s', %j", (tab, typed, names) => {
  expect(shownFriends(friends, tab, typed, people)?.map((friend) => friend.person.displayName)).toEqual(names);
});

test("nobody is said to be away before anything is known of them", () => {
  const unknown = new Map<string, PersonPresence>();
  // Undefined stands for "not known yet". Without friends the answer is certain even so, hence the
  // empty list below.
  expect(shownFriends(friends, "Online", "", unknown)).toBeUndefined();
  expect(shownFriends([], "Online", "", unknown)).toEqual([]);
});

test("only a homeserver that keeps no presence has no tab for who is online", () => {
  // A status not yet known offers both tabs; only an explicit `false` removes Online.
  expect([undefined, { supported: true }, { supported: false }].map(offeredTabs)).toEqual([
    ["Online", "All"],
    ["Online", "All"],
    ["All"],
  ]);
});

test("an empty tab says so, an empty search that nobody matches, and whoever has no friends here how to begin", () => {
  expect([emptySentenceOf(friends, " "), emptySentenceOf(friends, "x"), emptySentenceOf([], "")]).toEqual([
    "No one is online right now.",
    "Nobody here matches that search.",
    "No direct messages yet. Start one with Add Friend.",
  ]);
});

// A custom status takes the place of the state's word, even for someone offline. An empty one adds
// nothing, and being online is not put into words.
test.each<[Omit<PersonPresence, "userId"> | undefined, string | undefined]>([
  [undefined, undefined],
  [{ state: "Unknown" }, undefined],
  [{ state: "Idle" }, "Idle"],
  [{ state: "Online", customStatus: { emoji: "🌱", text: "" } }, "🌱"],
  [{ state: "Offline", customStatus: { emoji: "🌱", text: "sowing" } }, "🌱 sowing"],
  [{ state: "Online", customStatus: { emoji: "", text: "" } }, undefined],
])("the line under a friend of %j", (presence, line) => {
  expect(friendStatusLine(presence && { userId: "@ada", ...presence })).toBe(line);
});
