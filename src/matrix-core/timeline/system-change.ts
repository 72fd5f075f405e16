import type { SystemChange } from "../../shared/core-port/messages.ts";
import { present } from "../../shared/core-port/present.ts";
import type { RoomView } from "../events/room-view.ts";
import { type Content, type MatrixEvent, record, text, texts } from "../matrix-event.ts";
import { drawableText, PORTION } from "../text/drawable.ts";
import { givenName } from "../text/given-name.ts";

/** Within this time of a room's making, its first settings are part of that, and no news. */
const MAKING_MS = 10_000;

export interface RoomMaking {
  readonly maker: string;
  readonly at: number;
}

/** The change of the room that a state event tells; none for what people need no word about. */
export function systemChangeOf(
  event: MatrixEvent,
  view: RoomView,
  making: RoomMaking | undefined,
): SystemChange | undefined {
  const { content, state_key: key, sender } = event;
  const before = event.unsigned?.prev_content ?? {};
  // Under a key of its own it is no setting of the room's, which stays as it was.
  if (event.type !== "m.room.member" && key !== "") return undefined;
  const isMaking = making?.maker === sender && event.origin_server_ts - making.at < MAKING_MS;
  switch (event.type) {
    case "m.room.member":
      if (key === undefined || (isMaking && key === sender && content.membership === "join")) return undefined;
      return memberChange(key, sender, content, before, view);
    case "m.room.name":
      return isMaking ? undefined : present({ kind: "Renamed" as const, name: givenName(content.name) });
    case "m.room.topic":
      return isMaking
        ? undefined
        : present({
            kind: "TopicChanged" as const,
            topic: drawableText(text(content.topic)?.trim() ?? "", PORTION) || undefined,
          });
    case "m.room.pinned_events": {
      const known = new Set(texts(before.pinned));
      return texts(content.pinned).some((id) => !known.has(id)) ? { kind: "Pinned" } : undefined;
    }
    case "m.room.create": {
      const earlierRoomId = text(record(content.predecessor)?.room_id);
      // Any room can claim to go on for another one.
      const isTrue = earlierRoomId !== undefined && view.continues(earlierRoomId);
      return isTrue ? { kind: "Upgraded", earlierRoomId } : undefined;
    }
    // Whoever is not in the new room would wait here for ever.
    case "m.room.tombstone":
      return text(content.replacement_room) ? { kind: "MovedOn" } : undefined;
    default:
      return undefined;
  }
}

function memberChange(
  userId: string,
  sender: string,
  content: Content,
  before: Content,
  view: RoomView,
): SystemChange | undefined {
  const name = text(content.displayname) ?? text(before.displayname);
  const member = name === undefined ? view.face(userId).displayName : view.called(userId, name);
  switch (content.membership) {
    case "join":
      return before.membership === "join" ? undefined : { kind: "Joined", member };
    case "invite":
      return before.membership === "invite" ? undefined : { kind: "Invited", member };
    case "ban":
      return { kind: "Banned", member };
    case "leave":
      if (userId !== sender) return before.membership === "ban" ? undefined : { kind: "Removed", member };
      // Whoever has invited them would go on writing to nobody.
      if (before.membership === "invite") return { kind: "Declined", member };
      return before.membership === "join" || before.membership === undefined ? { kind: "Left", member } : undefined;
    default:
      return undefined;
  }
}
