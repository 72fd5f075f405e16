import { answeredBy } from "../events/event-kinds.ts";
import { localPartOf } from "../events/face.ts";
import { currentContent } from "../events/message-content.ts";
import { levelOf, notificationLevel, powersIn } from "../events/power-levels.ts";
import { type Content, type MatrixEvent, text } from "../matrix-event.ts";
import type { RoomChange } from "../session/changes.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { judge, mentionsPerson, type Verdict } from "./push-rules.ts";
import type { ReaderWishes } from "./reader-wishes.ts";

/** Judges an event of a room by its clear type and content. */
export type JudgeEvent = (event: MatrixEvent, type: string, content: Content) => Verdict;

/** Judges events by the reader's push rules. */
export interface EventJudge {
  /** For the events of one room and one step: what the rules ask about the room is looked up once. */
  readonly judgeIn: (room: Pick<RoomChange, "room" | "roomId">) => JudgeEvent;
  /** Whether an edit has taken out of a message what made it a mention of the reader. */
  readonly isEditedOut: (roomId: string, message: StoredEvent) => boolean;
}

export function openEventJudge(
  { rooms, events, userId }: Pick<SessionContext, "rooms" | "events" | "userId">,
  wishesNow: () => ReaderWishes,
): EventJudge {
  const factsOf = (room: number, roomId: string) => ({
    powers: powersIn(rooms, room),
    memberCount: rooms.room(roomId)?.joinedCount ?? 3,
    readerName: text(rooms.member(room, userId)?.event.content.displayname) ?? localPartOf(userId),
  });

  const judgeIn: EventJudge["judgeIn"] = ({ room, roomId }) => {
    let facts: ReturnType<typeof factsOf> | undefined;
    return ({ sender, state_key: stateKey }, type, content) => {
      const { rules } = wishesNow();
      if (!rules) {
        // Where no rules were told the sender's own word counts.
        const highlight = mentionsPerson(content, userId);
        return { notify: highlight, highlight };
      }
      facts ??= factsOf(room, roomId);
      const { powers, memberCount, readerName } = facts;
      const mayNotify = (key: string): boolean => levelOf(powers, sender) >= notificationLevel(powers.levels, key);
      return judge(rules, { roomId, type, sender, stateKey, content, memberCount, readerName, mayNotify });
    };
  };

  return {
    judgeIn,
    isEditedOut(roomId, message) {
      const { content, isEdited } = currentContent(message, events);
      const { room, event } = message;
      // What answers the reader is for them, whatever it says now.
      if (!isEdited || events.byId(answeredBy(content) ?? "")?.event.sender === userId) return false;
      return !judgeIn({ room, roomId })(event, event.type, content).highlight;
    },
  };
}
