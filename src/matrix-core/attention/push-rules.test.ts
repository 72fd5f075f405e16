/*
 * Checks how judge turns push rules and one event into a verdict of notify and highlight. The
 * helpers build a rule and an event with defaults, so that a test names just what matters to it. A
 * table tries single conditions, and the tests after it cover the order of rules, broken or
 * disabled ones, and mentions.
 */
import { expect, test } from "vitest";
import type { Content } from "../matrix-event.ts";
import { type AlertSubject, judge } from "./push-rules.ts";

const NOTIFY = ["notify"];
const HIGHLIGHT = ["notify", { set_tweak: "highlight" }, { set_tweak: "sound", value: "default" }];
const match = (key: string, pattern: string) => ({ kind: "event_match", key, pattern });
const rule = (conditions: object[], actions: unknown[] = NOTIFY, more: object = {}) => ({
  rule_id: "rule",
  enabled: true,
  conditions,
  actions,
  ...more,
});

/**
 * The defaults decide some rows of the table: with 2 members the count "2" holds and "<2" doesn't.
 */
const subject = (content: Content, more: Partial<AlertSubject> = {}): AlertSubject => ({
  roomId: "!room:talvero.test",
  type: "m.room.message",
  sender: "@ada:talvero.test",
  content,
  memberCount: 2,
  readerName: "Kim",
  // No sender has the right to notify unless a test says so, so the condition on that right fails.
  mayNotify: () => false,
  ...more,
});
/**
 * The rule stands alone, so a condition that doesn't hold leaves nothing that could notify, and
 * the result shows that condition by itself.
 */
const notifies = (override: object, content: Content, more: Partial<AlertSubject> = {}): boolean =>
  judge({ global: { override: [override] } }, subject(content, more)).notify;

// A row holds its title, the condition, the content, changes to the default subject and whether
// the rule notifies. The body is searched for whole words in any case, while other keys such as
// the type must match entirely: "m.room" does not match "m.room.message". A backslash keeps a dot
// within a name, so "content.m\.relates_to.rel_type" leads through three names and not four.
test.each<[string, object, Content, Partial<AlertSubject>, boolean]>([
  ["a word", match("content.body", "cake"), { body: "Who wants CAKE?" }, {}, true],
  ["a part of a word", match("content.body", "cake"), { body: "pancakes" }, {}, false],
  ["a word next to letters beyond ASCII", match("content.body", "ute"), { body: "minüte" }, {}, false],
  ["a pattern with a star", match("content.body", "c*e"), { body: "some coffee" }, {}, true],
  ["a whole value", match("type", "m.room.message"), {}, {}, true],
  ["a part of a value", match("type", "m.room"), {}, {}, false],
  [
    "a name with a dot in it",
    match("content.m\\.relates_to.rel_type", "m.x"),
    { "m.relates_to": { rel_type: "m.x" } },
    {},
    true,
  ],
  [
    "a mention",
    { kind: "event_property_contains", key: "content.m\\.mentions.user_ids", value: "@kim:t" },
    { "m.mentions": { user_ids: ["@kim:t"] } },
    {},
    true,
  ],
  [
    "another type of value",
    { kind: "event_property_is", key: "content.flag", value: true },
    { flag: "true" },
    {},
    false,
  ],
  ["the reader's name", { kind: "contains_display_name" }, { body: "kim, look" }, {}, true],
  [
    "a name that looks like a pattern",
    { kind: "contains_display_name" },
    { body: "anything" },
    { readerName: "*" },
    false,
  ],
  ["a count", { kind: "room_member_count", is: "2" }, {}, {}, true],
  ["a count that is not below", { kind: "room_member_count", is: "<2" }, {}, {}, false],
  ["a right that the sender lacks", { kind: "sender_notification_permission", key: "room" }, {}, {}, false],
  ["a condition that nobody knows", { kind: "org.example.new" }, {}, {}, false],
])("a rule on %s", (_, condition, content, more, expected) => {
  expect(notifies(rule([condition]), content, more)).toBe(expected);
});

test("the first rule that matches decides, whatever the later ones say", () => {
  const rules = {
    global: {
      override: [rule([match("content.body", "quiet")], []), rule([match("content.body", "quiet")], HIGHLIGHT)],
      room: [{ rule_id: "!room:talvero.test", enabled: true, actions: [] }],
      underride: [rule([], NOTIFY)],
    },
  };
  // The first override has no actions and ends the search, so the second one's highlight is not
  // reached.
  expect(judge(rules, subject({ body: "quiet please" })).notify).toBe(false);
  // No override matches "hello", and the room's empty rule then silences it before the underride
  // can notify. In another room that rule doesn't apply, and the underride decides.
  expect(judge(rules, subject({ body: "hello" })).notify).toBe(false);
  expect(judge(rules, subject({ body: "hello" }, { roomId: "!other:talvero.test" })).notify).toBe(true);
  // A disabled rule is passed over although it has no conditions to fail, so the verdict comes
  // from the underride.
  const off = { global: { override: [rule([], HIGHLIGHT, { enabled: false })], underride: [rule([], HIGHLIGHT)] } };
  expect(judge(off, subject({}))).toEqual({ notify: true, highlight: true });
  // Malformed rules must neither throw nor notify: here a list is a string, a rule is a number and
  // the actions are a bare word.
  expect(
    judge({ global: { override: "broken", underride: [7, rule([], "notify" as never)] } }, subject({})).notify,
  ).toBe(false);
});

test("words count as a mention only in messages that don't say whom they mention", () => {
  const byWords = [
    rule([{ kind: "contains_display_name" }], HIGHLIGHT, { rule_id: ".m.rule.contains_display_name" }),
    rule([match("content.body", "@room")], HIGHLIGHT, { rule_id: ".m.rule.roomnotif" }),
  ];
  const rules = { global: { override: byWords, underride: [rule([], NOTIFY)] } };
  for (const body of ["Kim's cake", "@room"]) {
    expect(judge(rules, subject({ body }))).toMatchObject({ highlight: true });
    // An empty m.mentions already says that nobody is mentioned. Both word rules are then passed
    // over, and the underride still notifies, without a highlight.
    expect(judge(rules, subject({ body, "m.mentions": {} }))).toMatchObject({ notify: true, highlight: false });
  }
});
