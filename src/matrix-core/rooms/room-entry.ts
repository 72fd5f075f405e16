import type { RoomSummary } from "../../shared/core-port/rooms.ts";

/** What the lists know of a room that the reader is in or invited to. */
export interface RoomEntry {
  readonly number: number;
  readonly membership: "join" | "invite";
  readonly summary: RoomSummary;
  readonly lastActivity: number;
  /** When the reader joined, or was invited. */
  readonly since: number;
  /** The reader took the conversation off their list, and nothing was said in it since. */
  readonly isClosed: boolean;
  /** The room that is to go on for this one after an upgrade. */
  readonly successor?: string;
  /** The room that this one was made to go on for. */
  readonly predecessor?: string;
  /** Whether the reader may change any of the room's settings. */
  readonly isEditable: boolean;
  /** Of a space: the rooms that it lists, in its order. */
  readonly children?: readonly SpaceChild[];
  /** Of a space: the rooms that it listed once. */
  readonly formerChildren?: readonly string[];
  /** Of a space: the place that the reader gave it on the rail. */
  readonly order?: string;

  // What depends on other rooms

  /** A joined space lists the room, itself or through a category. */
  readonly isInSpace: boolean;
  /** The reader is in the room that goes on for this one. */
  readonly isReplaced: boolean;
}

export interface SpaceChild {
  readonly roomId: string;
  /** The servers to join through. */
  readonly via: readonly string[];
  /** The space asks its members to join it. */
  readonly isSuggested: boolean;
}

/** Entries as they are from now on, by their rooms; none for a room that the reader is no longer in, nor invited to. */
export type NewEntries = ReadonlyMap<string, RoomEntry | undefined>;

export const isJoinedSpace = (entry: RoomEntry): boolean => entry.membership === "join" && entry.summary.isSpace;
