import { present } from "../../shared/core-port/present.ts";
import type { InboxMention, MentionsPage } from "../../shared/core-port/reading.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import type { RoomAttention } from "../attention/room-attention.ts";
import { answeredBy } from "../events/event-kinds.ts";
import { ignoredPeople } from "../events/ignored.ts";
import { messageLineOf } from "../events/message-content.ts";
import { viewRoom } from "../events/room-view.ts";
import { type MatrixEvent, relationOf } from "../matrix-event.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import type { EventSource } from "../timeline/event-source.ts";
import { replyOf } from "../timeline/item-builder.ts";
import { UnderWay } from "../timeline/under-way.ts";

const log = new Logger("matrix-core/inbox/mentions");

const PAGE = 25;
const MOST_REQUESTS = 4;
/** How long the mentions that are here wait for those that the homeserver adds. */
const PATIENCE_MS = 2000;

interface Further {
  readonly token: string | undefined;
  readonly time: number;
}

const FROM_NEWEST: Further = { token: undefined, time: Number.POSITIVE_INFINITY };

interface MentionRow {
  readonly event_id: string;
  readonly room: number;
  readonly time: number;
}

/**
 * The messages that mention the reader, newest first. Those since this device signed in were found here; the homeserver
 * adds what it found before, in rooms that it can read.
 */
export function openMentions(
  context: SessionContext,
  book: RoomBook,
  source: EventSource,
  isIgnored: (userId: string) => boolean,
  isEditedOut: RoomAttention["isEditedOut"],
) {
  const { database, events, rooms, homeserver, changes } = context;
  /** Where the homeserver's own list goes on, and down to which time it is known; none once its end was reached. */
  let further: Further | undefined = FROM_NEWEST;
  changes.follow((step) => {
    // What mentions the reader may be in what the sync has left out.
    if ([...step.rooms.values()].some(({ gap }) => gap)) further = { ...FROM_NEWEST };
  });

  /** A flood of somebody whom the reader ignores, or who was banned for it, hides no mention of others. */
  const rowsBefore = (time: number, eventId: string): MentionRow[] =>
    database.all<MentionRow>(
      `SELECT mention.event_id, mention.room, mention.time FROM mention
       JOIN room ON room.number = mention.room AND room.membership = 'join'
       LEFT JOIN event ON event.event_id = mention.event_id
       LEFT JOIN state ON state.room = mention.room AND state.type = 'm.room.member' AND state.state_key = event.sender
       WHERE removed = 0 AND (mention.time, mention.event_id) < (?, ?)
         AND coalesce(event.sender, '') NOT IN (SELECT value FROM json_each(?)) AND state.membership IS NOT 'ban'
       ORDER BY mention.time DESC, mention.event_id DESC LIMIT ?`,
      time,
      eventId,
      JSON.stringify([...ignoredPeople(rooms)]),
      // The one more tells that there is another page.
      PAGE + 1,
    );

  /** An edit leads to the message that it changed; nothing where that can't be had. */
  const messageOf = async (roomId: string, event: MatrixEvent): Promise<MatrixEvent | undefined> => {
    if (rooms.numberOf(roomId) === undefined) return undefined;
    if (!events.byId(event.event_id)) await source.take(roomId, [event]);
    const relation = relationOf(event.content);
    if (relation?.type !== "m.replace") return event;
    await source.single(roomId, relation.target);
    const edited = events.byId(relation.target)?.event;
    return edited?.sender === event.sender ? edited : undefined;
  };

  const loadFurther = async (asked: Further): Promise<void> => {
    const answer = await homeserver.notifications({ from: asked.token, limit: 50, only: "highlight" });
    const told = answer.notifications.filter(
      // What came encrypted was judged here, or will be when its key comes.
      ({ event }) => event.type !== "m.room.encrypted" && event.state_key === undefined,
    );
    const messages = await Promise.all(told.map(({ roomId, event }) => messageOf(roomId, event)));
    database.transaction(() => {
      for (const [index, { roomId, event }] of told.entries()) {
        const room = rooms.numberOf(roomId);
        const message = messages[index];
        const stored = message && events.byId(message.event_id);
        if (room === undefined || !message || message.unsigned?.redacted_because) continue;
        if (stored && isEditedOut(roomId, stored)) continue;
        database.run(
          "INSERT OR IGNORE INTO mention (event_id, room, time) VALUES (?, ?, ?)",
          message.event_id,
          room,
          event.origin_server_ts,
        );
      }
    });
    const time = Math.min(Number.POSITIVE_INFINITY, ...answer.notifications.map((notification) => notification.time));
    if (further !== asked) return;
    further = answer.next_token === undefined ? undefined : { token: answer.next_token, time };
  };

  /**
   * Brings in what the store let go of while the reader was out of a room, and the messages that these answer: mostly the
   * reader's own, from before this device signed in.
   */
  const loadMissing = async (page: readonly MentionRow[]): Promise<void> => {
    const load = async ({ event_id: eventId, room }: MentionRow): Promise<void> => {
      const roomId = rooms.idOf(room);
      if (roomId === undefined) return;
      if (!events.byId(eventId)) await source.single(roomId, eventId);
      const answered = answeredBy(events.byId(eventId)?.event.content ?? {});
      if (answered !== undefined && !events.byId(answered)) await source.single(roomId, answered);
    };
    await within(PATIENCE_MS, Promise.all(page.map(load)));
  };

  const mentionOf = ({ event_id: eventId }: MentionRow): InboxMention | undefined => {
    const stored = events.byId(eventId);
    const roomId = stored && rooms.idOf(stored.room);
    const entry = roomId === undefined ? undefined : book.entries.get(roomId);
    if (!stored || roomId === undefined || !entry || isIgnored(stored.event.sender)) return undefined;
    // Earlier versions listed edits beside the messages that they changed.
    if (stored.relation?.type === "m.replace") return undefined;
    const view = viewRoom(context, stored.room, roomId);
    const answered = answeredBy(stored.event.content);
    return present({
      room: entry.summary,
      eventId,
      message: messageLineOf(stored, view, events),
      place: entry.summary.isDm ? undefined : book.placeOf(roomId),
      reply:
        answered === undefined
          ? undefined
          : replyOf(answered, {
              context,
              view,
              isIgnored,
              underWay: new UnderWay(),
              missing: () => "Unavailable" as const,
            }),
    });
  };

  return {
    /** A position is the time and id of the last mention of the page before. */
    async inboxMentions(from?: string): Promise<MentionsPage> {
      const [, time, eventId = ""] = /^(\d+) (.*)$/.exec(from ?? "") ?? [];
      const read = (): MentionRow[] => rowsBefore(time === undefined ? Number.MAX_SAFE_INTEGER : Number(time), eventId);
      let found = read();
      for (let request = 0; request < MOST_REQUESTS && further; request++) {
        if (found.length > PAGE && further.time <= (found.at(-1)?.time ?? 0)) break;
        const loading = loadFurther(further);
        try {
          // What comes later is there for the next look, but without any mention nobody knows whether there are some.
          if (found.length === 0) await loading;
          else if (!(await within(PATIENCE_MS, loading))) break;
        } catch (error) {
          const isRefused = error instanceof HomeserverError && !error.mayPass;
          if (found.length === 0 && !isRefused) throw error;
          if (isRefused) further = undefined;
          log.debug("the homeserver did not tell older mentions", { error });
          break;
        }
        found = read();
      }
      const page = found.slice(0, PAGE);
      await loadMissing(page);
      const last = page.at(-1);
      const hasMore = found.length > PAGE || further !== undefined;
      return present({
        mentions: page.map(mentionOf).filter((mention) => mention !== undefined),
        nextFrom: last && hasMore ? `${last.time} ${last.event_id}` : undefined,
      });
    },
    async removeMention(eventId: string): Promise<void> {
      database.run("UPDATE mention SET removed = 1 WHERE event_id = ?", eventId);
    },
  };
}
