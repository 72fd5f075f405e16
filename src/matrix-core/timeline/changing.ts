import { bareEmoji } from "../../shared/core-port/emoji.ts";
import type { ItemId } from "../../shared/core-port/identifiers.ts";
import { isRedacted } from "../events/event-kinds.ts";
import { type Content, type MatrixEvent, record, relationOf, text } from "../matrix-event.ts";
import type { ItemIds } from "../sending/item-ids.ts";
import type { Outbox } from "../sending/outbox.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import { type Errand, openErrands } from "../session/errands.ts";
import { HomeserverError, whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { StoredEvent } from "../storage/event-store.ts";
import { takeOwnStep } from "../sync/own-step.ts";
import type { EventSource } from "./event-source.ts";
import type { Doing, UnderWay } from "./under-way.ts";

/** A reaction can wait for as long for the message that it is for. */
const DAY_MS = 24 * 3_600_000;

const ANNOTATION = "m.annotation";

interface Place {
  readonly roomId: string;
  readonly eventId: string;
}

/** An event that changes another one: an edit, a vote, or the end of a poll. */
interface Change extends Place {
  readonly type: string;
  readonly content: Content;
  /** How the message looks with it. */
  readonly shown: Doing;
}

interface Reaction {
  readonly roomId: string;
  /** The message, which may be on its way itself. */
  readonly itemId: ItemId;
  readonly key: string;
  readonly isAdded: boolean;
}

/** What the reader does to messages that are there. All of it shows at once. */
export interface Changing {
  readonly send: (change: Change) => Promise<void>;
  readonly react: (reaction: Reaction) => Promise<void>;
  /** Deletes an event for everybody, before anything that the reader has yet to say. */
  readonly delete: (place: Place) => Promise<void>;
}

export function openChanging(
  context: SessionContext,
  underWay: UnderWay,
  ids: ItemIds,
  outbox: Pick<Outbox, "settled">,
  source: Pick<EventSource, "related">,
): Changing {
  const { turns, events, rooms, userId, homeserver } = context;

  const catchUp = async (roomId: string, eventId: string | undefined, relation = ""): Promise<void> => {
    if (eventId !== undefined) await source.related(roomId, eventId, relation).catch(whereRefusedForGood(() => false));
  };

  /** Deleted in a gap of the sync. */
  const deleted = new Set<string>();
  /** Whether it was deleted meanwhile, on whichever device: what it was to say is not to be read either. */
  const isDeleted = ({ eventId }: Place): boolean => {
    const known = events.byId(eventId);
    return deleted.has(eventId) || (known !== undefined && isRedacted(known));
  };
  /** The reader's last change of that kind. */
  const lastChange = ({ eventId, type, content }: Change): string | undefined =>
    events
      .related(eventId, relationOf(content)?.type)
      .findLast((stored) => stored.event.type === type && stored.event.sender === userId && !isRedacted(stored))?.event
      .event_id;
  const changes = openErrands<Change>(context, "changes", {
    about: ({ eventId, type, content }) => `${relationOf(content)?.type} ${type} ${eventId}`,
    stands: (change) => (isDeleted(change) ? "Deleted" : lastChange(change)),
    async catchUp({ roomId, eventId, content }) {
      const told = await homeserver.event(roomId, eventId).catch(whereRefusedForGood(() => undefined));
      if (told?.unsigned?.redacted_because) deleted.add(eventId);
      await catchUp(roomId, eventId, relationOf(content)?.type);
    },
    show: ({ eventId, shown }) => underWay.show(eventId, shown),
    // A vote goes before the end of its poll.
    work: (change, errand) =>
      turns.run(change.eventId, async () => {
        if (!isDeleted(change)) await sendLoose(errand, change);
      }),
  });

  /** Of a message that is on its way, once it has arrived. */
  const eventOf = ({ roomId, itemId }: Reaction): string | undefined =>
    ids.eventOf(itemId) ?? events.sentAs(rooms.numberOf(roomId) ?? 0, ids.transactionOf(itemId) ?? "");
  const reactions = openErrands<Reaction>(context, "reactions", {
    about: ({ itemId, key }) => `${itemId} ${bareEmoji(key)}`,
    // One that was taken off says no more what it was.
    stands: (reaction) =>
      events
        .related(eventOf(reaction) ?? "", ANNOTATION)
        .filter((one) => one.event.sender === userId && (isRedacted(one) || isSameKey(keyOf(one.event), reaction.key)))
        .map(({ event }) => event.event_id),
    catchUp: (reaction) => catchUp(reaction.roomId, eventOf(reaction), ANNOTATION),
    show: ({ itemId, key, isAdded }) => underWay.show(itemId, { kind: "Reaction", key, isAdded }),
    async work(reaction, errand) {
      const { roomId, key, isAdded } = reaction;
      const transactionId = ids.transactionOf(reaction.itemId);
      if (transactionId !== undefined) await outbox.settled(transactionId, DAY_MS, errand.end);
      const eventId = eventOf(reaction);
      // It was cancelled.
      if (!eventId) return;
      const own = reactionsTo(context, eventId, key).filter(({ event }) => event.sender === userId);
      if (!isAdded) for (const { event } of own) await redact(errand, { roomId, eventId: event.event_id });
      else if (own.length === 0) await addReaction(errand, { roomId, eventId }, key);
    },
  });

  const deletions = openErrands<Place>(context, "deletions-of-events", {
    show: ({ eventId }) => underWay.show(eventId, { kind: "Deletion" }),
    isUrgent: true,
    work: (place, errand) => redact(errand, place),
  });

  return {
    send: changes.run,
    react: reactions.run,
    delete(place) {
      // What it said last is not to come after its deletion.
      void changes.drop(({ eventId }) => eventId === place.eventId, "Outdated");
      return deletions.run(place);
    },
  };
}

export function reactionsTo({ events }: Pick<SessionContext, "events">, eventId: string, key: string): StoredEvent[] {
  return events
    .related(eventId, ANNOTATION)
    .filter((reaction) => isSameKey(keyOf(reaction.event), key) && !isRedacted(reaction));
}

export function keyOf(event: MatrixEvent): string | undefined {
  return text(record(event.content["m.relates_to"])?.key);
}

export const isSameKey = (one: string | undefined, other: string): boolean =>
  one !== undefined && bareEmoji(one) === bareEmoji(other);

async function addReaction(errand: Errand, { roomId, eventId }: Place, key: string): Promise<void> {
  const content = { "m.relates_to": { rel_type: ANNOTATION, event_id: eventId, key } };
  try {
    await sendLoose(errand, { roomId, type: "m.reaction", content });
  } catch (error) {
    // Another device of the reader's was faster.
    if (!(error instanceof HomeserverError && error.code === "M_DUPLICATE_ANNOTATION")) throw error;
  }
}

/** Sends an event that is no message of its own, and takes it in at once. */
async function sendLoose(
  { context, homeserver, id }: Errand,
  { roomId, type, content }: Pick<Change, "roomId" | "type" | "content">,
): Promise<void> {
  const { encryption, events, rooms, userId } = context;
  const sent = await encryption.encrypt(roomId, type, content);
  const { event_id } = await homeserver.send(roomId, sent.type, id, sent.content);
  takeOwnStep(context, () => {
    const room = rooms.ensure(roomId);
    const event: MatrixEvent = { event_id, ...sent, sender: userId, origin_server_ts: Date.now() };
    events.addLoose(room, [sent.type === type ? { event } : { event, clear: { type, content } }]);
    return changesOf(roomChange({ room, roomId, changedEvents: [event_id] }));
  });
}

async function redact({ context, homeserver, id }: Errand, { roomId, eventId }: Place): Promise<void> {
  const { rooms, events, userId } = context;
  const { event_id } = await homeserver.redact(roomId, eventId, `${id} ${eventId}`);
  takeOwnStep(context, () => {
    const room = rooms.ensure(roomId);
    const type = "m.room.redaction";
    events.redact(room, {
      event_id,
      type,
      sender: userId,
      origin_server_ts: Date.now(),
      content: {},
      redacts: eventId,
    });
    return changesOf(roomChange({ room, roomId, changedEvents: [eventId] }));
  });
}
