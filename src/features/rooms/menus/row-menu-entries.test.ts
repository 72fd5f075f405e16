/*
 * Checks which entries the three kinds of row menu show for given rooms and rights. The menus are
 * built directly from records, with actions that do nothing, and labels reduces each to a list of
 * words to compare. The last test covers the arithmetic of mute ends.
 */
import { expect, test } from "vitest";
import type { MenuEntry } from "../../../common/controls/menus/menu-entries.ts";
import { conversation, person, room, space } from "../../../testing/records.ts";
import { everyRight } from "../../../testing/stories.ts";
import { muteEndOf } from "./mute-durations.ts";
import type { RowMenuActions } from "./row-menu-actions.ts";
import { directMessageMenuEntries, groupMenuEntries, roomMenuEntries } from "./row-menu-entries.ts";

/**
 * Answers any property with an empty function, so a new action needs no change here.
 */
const actions = new Proxy({} as RowMenuActions, {
  get: () => () => {},
});
/**
 * Entries other than items are shown by their key, so line1, line2 and so on mark where the groups
 * part.
 */
const labels = (entries: readonly MenuEntry[]) =>
  entries.map((entry) => (entry.kind === "Item" ? entry.label : entry.key));
const noRight = Object.fromEntries(
  Object.keys(everyRight).map((name) => [name, false]),
) as unknown as typeof everyRight;
const general = room("general");

test("a channel offers what the reader may do there, and what only rooms outside every space have", () => {
  const offered = { room: general, mode: "Reading" } as const;
  // Unknown rights have the same effect as missing ones: no invite and no edit.
  expect(labels(roomMenuEntries({ ...offered, rights: undefined, inNoSpace: false }, actions))).toEqual([
    "Notifications",
    "Copy Link",
    "Leave",
  ]);
  const pinned = { ...offered, room: room("general", { isPinned: true }), rights: everyRight, inNoSpace: true };
  expect(labels(roomMenuEntries(pinned, actions))).toEqual([
    "Invite to Channel",
    "Unpin",
    "Notifications",
    "Edit Channel",
    "Change Nickname",
    "Copy Link",
    "Leave",
  ]);
});

test("a conversation without a partner has no entries about one, and no line for them", () => {
  const bot = room("Bot", { isDm: true });
  // The group for inviting and ignoring is empty here and brings no line, so line3 alone stands
  // between Close DM and the mute.
  expect(labels(directMessageMenuEntries(bot, undefined, actions))).toEqual([
    ...["Mark as Read", "line1", "Pin", "line2", "Close DM", "line3", "Mute @Bot", "line4", "Copy Channel ID"],
  ]);
});

test("a muted conversation with an ignored partner offers to end both, and the spaces to invite to", () => {
  const ada = conversation(person("Ada"), { isMuted: true, isUnread: true });
  const entries = directMessageMenuEntries(ada, { ignored: true, inviteSpaces: [space("Garden")] }, actions);
  // Checks only that these are present; their order and the other entries are left open.
  expect(labels(entries)).toEqual(
    expect.arrayContaining(["Profile", "Invite to Server", "Unignore", "Unmute @Ada", "Copy User ID"]),
  );
  expect(entries[0]).toMatchObject({ label: "Mark as Read", disabled: false });
});

test("a group offers its editing to whoever may change its name or picture", () => {
  const hike = room("Hike", { isDm: true, isGroupDm: true });
  // The right to change the picture is enough for Edit Group, while Invites stays away.
  const rights = { ...noRight, canChangePicture: true };
  expect(labels(groupMenuEntries(hike, rights, actions))).toEqual([
    ...["Mark as Read", "line1", "Pin", "line2", "Edit Group", "line3", "Mute Conversation", "line4"],
    ...["Leave Group", "line5", "Copy Channel ID"],
  ]);
});

test("a mute lasts as long as it says, and forever without an end", () => {
  // 15 minutes are 900,000 ms, added to a start of 1,000; 24 hours from 0 end at 86,400,000.
  expect([muteEndOf("FifteenMinutes", 1000), muteEndOf("TwentyFourHours", 0), muteEndOf("Forever", 1000)]).toEqual([
    901_000,
    86_400_000,
    undefined,
  ]);
});
