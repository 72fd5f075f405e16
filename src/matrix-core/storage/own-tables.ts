import type { Migrations } from "./database.ts";

/**
 * The schema of an account's `own.db`: what no homeserver can give back. It is small, and apart from the store, so that
 * nothing which happens there reaches it. "Sealed" columns hold what the session's vault sealed.
 */
export const OWN_TABLES: Migrations = [
  `
  -- Single values: who is signed in, the sealed tokens, and what a family keeps under its own name ("gifs/favourites").
  CREATE TABLE meta (name TEXT PRIMARY KEY, value) WITHOUT ROWID;

  CREATE TABLE outbox (
    number INTEGER PRIMARY KEY AUTOINCREMENT,      -- the order of sending
    transaction_id TEXT NOT NULL UNIQUE,
    room_id TEXT NOT NULL,
    thread TEXT,
    type TEXT NOT NULL,
    content BLOB NOT NULL,                         -- sealed
    state TEXT NOT NULL,
    error TEXT,
    event_id TEXT,
    time INTEGER NOT NULL
  );

  CREATE TABLE draft (
    room_id TEXT NOT NULL,
    thread TEXT NOT NULL,                          -- '' for the room itself
    content BLOB NOT NULL,                         -- sealed
    time INTEGER NOT NULL,
    PRIMARY KEY (room_id, thread)
  ) WITHOUT ROWID;
  `,
];

/** What the sealed column of a table is sealed for. */
export const SEALED_FOR = { outbox: "outbox", draft: "drafts", errand: "errands" } as const;
