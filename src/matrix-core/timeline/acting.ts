import { CoreError } from "../../shared/core-error.ts";
import type { ItemId, PollAnswerId } from "../../shared/core-port/identifiers.ts";
import { markdownOf } from "../../shared/markup/writer.ts";
import { POLL_START } from "../events/event-kinds.ts";
import { currentContent, textOf } from "../events/message-content.ts";
import { pollOf, questionOf } from "../events/poll-content.ts";
import type { RoomView } from "../events/room-view.ts";
import { type Content, record } from "../matrix-event.ts";
import { editContent, replacing, type Saying } from "../sending/outgoing-content.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { documentOfBlocks } from "../text/written-message.ts";
import { type Changing, isSameKey, keyOf, reactionsTo } from "./changing.ts";
import type { Doing, UnderWay } from "./under-way.ts";

/** A link preview list that is empty tells every client that the message is to show none. */
export const LINK_PREVIEWS = "com.beeper.linkpreviews";

/** What the reader does to a room's messages that are there. All of it shows at once. */
export function actingOn(context: SessionContext, view: RoomView, underWay: UnderWay, changing: Changing) {
  const { roomId } = view;

  /** What the reader sees of a message: an edit that is still on its way counts. */
  const contentOf = (stored: StoredEvent): Content =>
    underWay.of(stored.event.event_id, "Edit").at(-1)?.content ?? currentContent(stored, context.events).content;

  const send = ({ event }: StoredEvent, type: string, content: Content, shown: Doing): Promise<void> =>
    changing.send({ roomId, eventId: event.event_id, type, content, shown });

  const replace = async (stored: StoredEvent, content: Content): Promise<void> => {
    const relation = stored.event.content["m.relates_to"];
    const edited = { ...record(content["m.new_content"]), ...(relation !== undefined && { "m.relates_to": relation }) };
    await send(stored, stored.event.type, content, { kind: "Edit", content: edited });
  };

  /** `words` are in the standard's form for a poll of that, else in the older one. */
  const respond = async (
    poll: StoredEvent,
    kind: "response" | "end",
    words: Content,
    older: Content,
  ): Promise<void> => {
    const isStandard = poll.event.type === "m.poll.start";
    const type = isStandard ? `m.poll.${kind}` : `org.matrix.msc3381.poll.${kind}`;
    const relation = { "m.relates_to": { rel_type: "m.reference", event_id: poll.event.event_id } };
    const content = { ...relation, ...(isStandard ? words : older) };
    const event = { event_id: "", type, sender: context.userId, origin_server_ts: Date.now(), content };
    const response = { ...poll, event, relation: undefined, transactionId: undefined };
    await send(poll, type, content, { kind: "Response", response });
  };

  return {
    /**
     * Adds the reader's reaction or takes it away, as they see it; gives whether it is there then. It goes out once its
     * message has: that may be on its way itself, and has no `eventId` yet.
     */
    async react(itemId: ItemId, picked: string, eventId: string | undefined): Promise<boolean> {
      // Written as others have written it, so that every program counts it with theirs.
      const before = eventId === undefined ? [] : reactionsTo(context, eventId, picked);
      const key = (before[0] && keyOf(before[0].event)) ?? picked;
      const last = underWay.of(itemId, "Reaction").findLast((reaction) => isSameKey(reaction.key, key));
      const isAdded = !(last?.isAdded ?? before.some(({ event }) => event.sender === context.userId));
      await changing.react({ roomId, itemId, key, isAdded });
      return isAdded;
    },

    delete: (eventId: string): Promise<void> => changing.delete({ roomId, eventId }),

    /** The text of a message as the editor takes it. */
    editText: (stored: StoredEvent): string =>
      markdownOf(documentOfBlocks(textOf(stored.event.type, contentOf(stored), view.nameOf).blocks)),

    edit: (stored: StoredEvent, saying: Saying): Promise<void> =>
      replace(stored, editContent(stored.event.event_id, contentOf(stored), saying)),

    /** Takes the previews of its links off a message, for everybody. */
    async removeLinkPreviews(stored: StoredEvent): Promise<void> {
      const { "m.relates_to": _, ...content } = contentOf(stored);
      await replace(stored, replacing(stored.event.event_id, { ...content, [LINK_PREVIEWS]: [] }, {}));
    },

    /** The reader's vote replaces the one before; without answers it is taken back. */
    vote: (poll: StoredEvent, answers: readonly PollAnswerId[]): Promise<void> =>
      respond(poll, "response", { "m.selections": answers }, { "org.matrix.msc3381.poll.response": { answers } }),

    endPoll(poll: StoredEvent): Promise<void> {
      const words = `The poll "${questionOf(poll.event.content) ?? ""}" has closed.`;
      const older = { "org.matrix.msc3381.poll.end": {}, "org.matrix.msc1767.text": words };
      return respond(poll, "end", { "m.text": [{ body: words }] }, older);
    },
  };
}

export type Acting = ReturnType<typeof actingOn>;

export function pollStartOf(stored: StoredEvent): StoredEvent {
  if (POLL_START.includes(stored.event.type) && pollOf(stored.event.content)) return stored;
  throw new CoreError({ kind: "NotFound", message: "the message holds no poll" });
}
