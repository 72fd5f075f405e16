import type { RoomPlace } from "../../shared/core-port/rooms.ts";

/** The name of the inbox's button, card and tabs. */
export const INBOX = "Inbox";

export const TABS = ["Unread", "Mentions"] as const;

export type InboxTab = (typeof TABS)[number];

const PATH_MARK = " › ";

/** Where a room stands: its space, and the category in it. */
export const pathOf = ({ spaceName, categoryName }: RoomPlace): string =>
  categoryName === undefined ? spaceName : `${spaceName}${PATH_MARK}${categoryName}`;
