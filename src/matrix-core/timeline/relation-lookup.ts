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
export class RelationLookup implements ItemContext {
  readonly #context: SessionContext;
  #prepared: ReadonlySet<string> = new Set();
  #found: ReadonlySet<string> = new Set();

  constructor(context: SessionContext) {
    this.#context = context;
  }

  get userId(): string {
    return this.#context.userId;
  }

  get database(): SessionContext["database"] {
    return this.#context.database;
  }

  get own(): SessionContext["own"] {
    return this.#context.own;
  }

  readonly events = {
    byId: (eventId: string): StoredEvent | undefined => this.#context.events.byId(eventId),
    related: (eventId: string, relationType?: string): StoredEvent[] =>
      this.#prepared.has(eventId) && !this.#found.has(eventId)
        ? []
        : this.#context.events.related(eventId, relationType),
  };

  /** Builds rows of these events with what relates to them looked up together. */
  during<Result>(eventIds: readonly string[], build: () => Result): Result {
    if (eventIds.length > 1) {
      this.#prepared = new Set(eventIds);
      const rows = this.#context.database.all<{ id: string }>(
        `SELECT value AS id FROM json_each(?) WHERE EXISTS (SELECT 1 FROM event WHERE relation = value)
         OR EXISTS (SELECT 1 FROM mention WHERE event_id = value)`,
        JSON.stringify(eventIds),
      );
      this.#found = new Set(rows.map((row) => row.id));
    }
    try {
      return build();
    } finally {
      this.#prepared = new Set();
    }
  }

  /** Whether the reader's rules found a mention of them in the message. */
  isMention(eventId: string): boolean {
    if (this.#prepared.has(eventId) && !this.#found.has(eventId)) return false;
    return this.#context.database.get("SELECT 1 FROM mention WHERE event_id = ?", eventId) !== undefined;
  }
}
