import type { SessionContext } from "../session/session-context.ts";
import type { EventStore, StoredEvent } from "../storage/event-store.ts";

/** The part of the session that rows are built from. */
export type ItemContext = Pick<SessionContext, "userId" | "database" | "own"> & {
  readonly events: Pick<EventStore, "byId" | "related">;
};

/**
 * Reads events like the store. Before many rows are built at once it finds out which of their events anything relates to
 * at all: of most nobody ever edits or says anything, and those need no look of their own.
 */
export function relationLookup({ userId, database, own, events }: SessionContext) {
  let prepared: ReadonlySet<string> = new Set();
  let found: ReadonlySet<string> = new Set();
  const isAlone = (eventId: string): boolean => prepared.has(eventId) && !found.has(eventId);

  return {
    userId,
    database,
    own,
    events: {
      byId: (eventId: string): StoredEvent | undefined => events.byId(eventId),
      related: (eventId: string, relationType?: string): StoredEvent[] =>
        isAlone(eventId) ? [] : events.related(eventId, relationType),
    },

    /** Builds rows of these events with what relates to them looked up together. */
    during<Result>(eventIds: readonly string[], build: () => Result): Result {
      if (eventIds.length > 1) {
        prepared = new Set(eventIds);
        found = new Set(
          database.column(
            `SELECT value FROM json_each(?) WHERE EXISTS (SELECT 1 FROM event WHERE relation = value)
             OR EXISTS (SELECT 1 FROM mention WHERE event_id = value)`,
            JSON.stringify(eventIds),
          ),
        );
      }
      try {
        return build();
      } finally {
        prepared = new Set();
      }
    },

    /** Whether the reader's rules found a mention of them in the message. */
    isMention: (eventId: string): boolean =>
      !isAlone(eventId) && database.get("SELECT 1 FROM mention WHERE event_id = ?", eventId) !== undefined,
  };
}

export type RelationLookup = ReturnType<typeof relationLookup>;
