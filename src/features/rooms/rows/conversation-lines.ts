import { customStatusText } from "../../../common/controls/people/own-status.ts";
import { BEST_FIRST, type People, presenceDot } from "../../../common/controls/people/presence-dots.ts";
import type { StatusPresence } from "../../../common/controls/people/status-dot.tsx";
import type { RoomSummary } from "../../../common/core/page-records.ts";

type Conversation = Pick<RoomSummary, "isDm" | "isGroupDm" | "partnerId" | "groupMemberIds" | "memberCount">;

/** The dot on a conversation's picture: the partner's, or that of whoever of a group is most there. */
export function conversationDot(room: Conversation, people: People): StatusPresence | undefined {
  if (!room.isDm) return undefined;
  if (room.isGroupDm) {
    const states = new Set(room.groupMemberIds.map((userId) => people.get(userId)?.state));
    return BEST_FIRST.find((state) => states.has(state));
  }
  return room.partnerId === undefined ? undefined : presenceDot(people.get(room.partnerId)?.state ?? "Unknown");
}

/** The line under a conversation's name: the partner's own words, or the number of members. */
export function conversationLine(room: Conversation, people: People): string | undefined {
  if (!room.isDm || room.isGroupDm) return `${room.memberCount} ${room.memberCount === 1 ? "Member" : "Members"}`;
  const custom = room.partnerId === undefined ? undefined : people.get(room.partnerId)?.customStatus;
  return custom && customStatusText(custom);
}
