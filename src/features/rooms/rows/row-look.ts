import type { RoomSummary } from "../../../common/core/page-records.ts";

/** How a row draws its room's state. */
export interface RowLook {
  readonly tone: "Rest" | "Unread" | "Faint" | "Selected";
  readonly bold: boolean;
  /** Shows the mark of unread messages at the list's edge. */
  readonly dot: boolean;
}

/** Of what doesn't ask for the reader: a muted room, a channel that they have not joined. */
export const FAINT_LOOK: RowLook = { tone: "Faint", bold: false, dot: false };

/** Conversations say that they are unread by their name alone; a muted room says nothing of it. */
export function rowLookOf(room: Pick<RoomSummary, "isUnread" | "isMuted" | "isDm">, selected: boolean): RowLook {
  const unread = room.isUnread && !room.isMuted;
  const dot = unread && !room.isDm;
  if (selected) return { tone: "Selected", bold: unread, dot };
  if (room.isMuted) return FAINT_LOOK;
  return { tone: unread ? "Unread" : "Rest", bold: unread, dot };
}

/** The kind of list that a row stands in. */
export type ListKind = "Home" | "Rooms" | "Space";

export type RowEndMark = "Pin" | "CloseDm" | "LeaveGroup" | "None";

/** What a row ends in: the pin of a pinned room, or the way to be rid of a conversation. A space's rows end in neither. */
export function rowEndMarkOf(room: Pick<RoomSummary, "isPinned" | "isDm" | "isGroupDm">, list: ListKind): RowEndMark {
  if (list === "Space") return "None";
  if (room.isPinned) return "Pin";
  if (!room.isDm) return "None";
  return room.isGroupDm ? "LeaveGroup" : "CloseDm";
}

/** The button at the end of a conversation's row. */
export interface RowCross {
  readonly label: string;
  readonly onCross: () => void;
}

export function crossOf<Room>(
  endMark: RowEndMark,
  room: Room,
  onCloseDm: (room: Room) => void,
  onLeaveGroup: (room: Room) => void,
): RowCross | undefined {
  switch (endMark) {
    case "CloseDm":
      return { label: "Close DM", onCross: () => onCloseDm(room) };
    case "LeaveGroup":
      return { label: "Leave Group", onCross: () => onLeaveGroup(room) };
    case "Pin":
    case "None":
      return undefined;
  }
}
