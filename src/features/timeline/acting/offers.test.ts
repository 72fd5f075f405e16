/*
 * Checks the rules for offers, the grouping of the menu and the order of the expanded toolbar. The
 * first test runs a table of messages and rooms through messageOffers, each row changing a base
 * message that is sent, editable and deletable. The other two start from NO_OFFERS and switch on
 * single offers, so they do not depend on how offers are decided.
 */
import { expect, test } from "vitest";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import { messageItem } from "../../../testing/messages.ts";
import { type MessageMenuHandlers, messageMenuEntries } from "./message-menu.ts";
import { messageOffers, NO_OFFERS, type RoomOffering } from "./message-offers.ts";
import { expandedToolbarItems } from "./toolbar-items.ts";

/**
 * Holds one pinned id that differs from the base message's, so a row becomes pinned just by taking
 * "$pinned" as its event id.
 */
const ROOM: RoomOffering = { timeline: "Room", pinned: ["$pinned"], canPin: true };
const sent = messageItem({ eventId: "$sent", body: "Hello", canEdit: true, canDelete: true });
/**
 * Gives the names of the true flags in the order in which messageOffers writes them. Moving a
 * property there changes these strings, though no offer has changed.
 */
const offered = (item: Partial<MessageItem>, room: Partial<RoomOffering> = {}): string =>
  Object.entries(messageOffers({ ...sent, ...item }, { ...ROOM, ...room }))
    .filter(([, isOffered]) => isOffered)
    .map(([name]) => name)
    .join(" ");

// Each row holds a name, the changes to the message, the changes to the room and the expected
// offers. An undefined event id must be written out, as the spread would otherwise keep "$sent".
test.each<[string, Partial<MessageItem>, Partial<RoomOffering>, string]>([
  ["a message", {}, {}, "react reply edit createThread pin copyText copyLink copyId delete"],
  ["a pinned one", { eventId: "$pinned" }, {}, "react reply edit createThread unpin copyText copyLink copyId delete"],
  ["one still being sent", { eventId: undefined } as never, {}, "react reply edit copyText delete"],
  [
    "one that was refused",
    { eventId: undefined, sendState: "Failed", canReply: false } as never,
    {},
    "edit copyText delete",
  ],
  [
    "a picture",
    { body: "", media: { kind: "Image", filename: "boats.png" } as never },
    {},
    "react reply edit createThread pin download copyLink copyId delete",
  ],
  ["a deleted one", { kind: "Redacted", canReply: false, canEdit: false }, {}, "copyLink copyId delete"],
  [
    "one while the pins are read",
    {},
    { pinned: undefined },
    "react reply edit createThread copyText copyLink copyId delete",
  ],
  ["one in a thread", {}, { timeline: "Thread", canPin: false }, "react reply edit copyText copyLink copyId delete"],
  [
    "a thread's root",
    { thread: { replyCount: 1, hasUnread: false }, body: "" },
    { canPin: false },
    "react reply edit copyLink copyId delete",
  ],
])("%s offers what fits", (_, item, room, expected) => {
  expect(offered(item, room)).toBe(expected);
});

test("the menu has a line between its groups, and none at its ends", () => {
  // Answers any handler name with a function that does nothing; the entries are built here but not
  // run.
  const handlers = new Proxy({}, { get: () => () => {} }) as MessageMenuHandlers;
  const kindsOf = (offers: Partial<typeof NO_OFFERS>): string[] =>
    messageMenuEntries({ ...NO_OFFERS, ...offers }, ["👍"], handlers).map(({ kind, key }) => `${kind} ${key}`);
  // Two of the groups and the reactions are empty here, and they must leave no line behind.
  expect(kindsOf({ copyId: true })).toEqual(["Item copy-id"]);
  expect(kindsOf({ react: true, copyId: true, delete: true })).toEqual([
    "Tiles tiles",
    "Item add-reaction",
    "Separator line1",
    "Item copy-id",
    "Separator line2",
    "Item delete",
  ]);
});

test("with Shift, only another person's message needs the menu for the rest", () => {
  // Edit and delete are offered in both calls. For another person's message they still stay out of
  // the toolbar, since its list does not name them, and More leads to them.
  const offers = { ...NO_OFFERS, copyId: true, reply: true, react: true, edit: true, delete: true };
  expect(expandedToolbarItems(offers, true)).toEqual(["CopyId", "Reply", "AddReaction", "Edit", "Delete"]);
  expect(expandedToolbarItems(offers, false)).toEqual(["CopyId", "AddReaction", "Reply", "More"]);
});
