import type { RoomSummary } from "./rooms.ts";

/** What most rooms have. */
const USUAL = {
  topic: "",
  isDm: false,
  isGroupDm: false,
  isBridged: false,
  isPrivate: true,
  isSpace: false,
  isMuted: false,
  isUnread: false,
  isPinned: false,
  unreadMessages: 0,
  unreadMentions: 0,
  faces: [],
  groupMemberIds: [],
} as const satisfies Partial<RoomSummary>;

/**
 * A room in a list as it crosses the core port, without what most rooms have: a start's lists are its largest message, and
 * the first words wait for it.
 */
export type ListedRoom = Omit<RoomSummary, keyof typeof USUAL> & Partial<RoomSummary>;

const isUsual = (name: string, value: unknown): boolean =>
  Array.isArray(value) ? value.length === 0 : value === (USUAL as Readonly<Record<string, unknown>>)[name];

export const listedRoom = (room: RoomSummary): ListedRoom =>
  Object.fromEntries(Object.entries(room).filter(([name, value]) => !isUsual(name, value))) as unknown as ListedRoom;

export const wholeRoom = <Room extends object>(room: Room) => ({ ...USUAL, ...room });
