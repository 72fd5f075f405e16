/*
 * Pins down how a room's flags turn into a row's look and into what stands at its end. Small
 * builders make a channel, a direct conversation or a group with extra flags, and two tables
 * compare the results with exact expectations.
 */
import { describe, expect, test } from "vitest";
import type { RoomSummary } from "../../../common/core/page-records.ts";
import { conversation, person, room } from "../../../testing/records.ts";
import { type ListKind, type RowEndMark, type RowLook, rowEndMarkOf, rowLookOf } from "./row-look.ts";

const unread = { isUnread: true, unreadMessages: 3 };
/**
 * Stays unread as well, so the muted cases show that muting hides the unread state.
 */
const muted = { ...unread, isMuted: true };
const channel = (more = {}) => room("general", more);
const direct = (more = {}) => conversation(person("Ada"), more);
/**
 * The extra flags are spread last and can override isGroupDm.
 */
const group = (more = {}) => direct({ isGroupDm: true, ...more });

describe("a row's look", () => {
  // Selection replaces the tone only: the selected unread channel keeps its bold name and dot.
  test.each<[string, RoomSummary, boolean, RowLook]>([
    ["a read channel", channel(), false, { tone: "Rest", bold: false, dot: false }],
    ["an unread channel", channel(unread), false, { tone: "Unread", bold: true, dot: true }],
    ["an unread conversation", direct(unread), false, { tone: "Unread", bold: true, dot: false }],
    ["an unread muted channel", channel(muted), false, { tone: "Faint", bold: false, dot: false }],
    ["the selected one, muted", channel(muted), true, { tone: "Selected", bold: false, dot: false }],
    ["the selected one, unread", channel(unread), true, { tone: "Selected", bold: true, dot: true }],
  ])("of %s", (_, shown, selected, look) => {
    expect(rowLookOf(shown, selected)).toEqual(look);
  });
});

describe("a row ends", () => {
  // The pinned cases fix the order of the checks: a Space list comes before the pin, and the pin
  // before either cross.
  test.each<[string, RoomSummary, ListKind, RowEndMark]>([
    ["a conversation on Home in its cross", direct(), "Home", "CloseDm"],
    ["a group on Home in its cross", group(), "Home", "LeaveGroup"],
    ["a pinned group in the pin alone", group({ isPinned: true }), "Home", "Pin"],
    ["a pinned room of the Rooms place in the pin", channel({ isPinned: true }), "Rooms", "Pin"],
    ["a channel in nothing", channel(), "Rooms", "None"],
    ["a space's row in nothing, pinned or not", direct({ isPinned: true }), "Space", "None"],
  ])("%s", (_, shown, list, mark) => {
    expect(rowEndMarkOf(shown, list)).toBe(mark);
  });
});
