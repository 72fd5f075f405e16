/*
 * Builds the SQL that creates an account's store and brings an older one up to date, one text per
 * step. The order is fixed: later steps alter, fill from or drop what earlier ones made, and a new
 * store passes through them all with empty tables. A store does not repeat a step it has behind
 * it, so a change to an old step, or to a helper or list pasted into one, reaches new stores only.
 * The third step drops the outbox, the drafts and the values of OWN_VALUES, so whoever still needs
 * them must read them before it runs.
 */
import type { Migrations } from "./database.ts";

/** The single values that lie in `own.db`. */
export const OWN_VALUES = [
  "session/record",
  "session/tokens",
  "crypto/outdated-recovery",
  "crypto/recovery-passed",
  "crypto/wants-approval",
  "gifs/favourites",
  "timeline/own-polls",
  "timeline/signed-in-at",
];

/** The store had them too, with what the reader writes, until this step takes them out. */
export const OWN_TAKEN_OUT = `
  DROP TABLE outbox;
  DROP TABLE draft;
  DELETE FROM meta WHERE name IN (${OWN_VALUES.map((name) => `'${name}'`).join(", ")});
`;

/** What a trigger does for each message that came or changed; an edit changes the message that it is of. */
const dueForSearch = (types: string): string => `
  WHEN new.state_key IS NULL AND new.type IN (${types}) BEGIN
    INSERT OR IGNORE INTO search_due SELECT number FROM event
      WHERE event_id = CASE new.relation_type WHEN 'm.replace' THEN new.relation ELSE new.event_id END;
    INSERT OR IGNORE INTO search_block VALUES (new.number / 256, new.time, new.time);
    UPDATE search_block SET oldest = min(oldest, new.time), newest = max(newest, new.time)
      WHERE number = new.number / 256 AND (oldest > new.time OR newest < new.time);
  END;
`;

/** The types of what a search finds, by the steps that made them due. */
const SEARCHED_AT_FIRST = "'m.room.message', 'm.sticker'";
/**
 * Kept apart from the first list because stores may already have the triggers made with that one;
 * a further type likewise needs a list and a step of its own. The lists share no type, so a row
 * fires the triggers of one list only. Blocks come from integer division: event 1000 belongs to
 * block 3, which spans 768 to 1023. An edit makes the number of its original due, and nothing if
 * that original is not stored. In the step for polls, "WHERE true" keeps SQLite from reading ON
 * CONFLICT as the condition of a join.
 */
const SEARCHED_SINCE = "'m.poll.start', 'org.matrix.msc3381.poll.start'";

/** Where the files lie that the table "media" names. */
export const MEDIA_FOLDER = "media";

/** The value of a character of a base64 text. */
const sixBits = (text: string, index: number): string =>
  `(instr('ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/', substr(${text}, ${index}, 1)) - 1)`;

/**
 * Which of its session's messages an encrypted text is: the number after the first two bytes, seven bits to a byte, the
 * lowest first, and the eighth bit of each tells that another one follows.
 */
export function messageIndexOf(text: string): string {
  // These are pieces of SQL, not numbers: SQLite works them out for each row. The argument is
  // pasted in unquoted and many times over, so it must be a column or another short expression,
  // never the ciphertext itself. Positions count from 1, as substr does. Characters 1 and 2 are
  // skipped because they carry bits of the first two bytes only. The text has to use the alphabet
  // with + and /, since instr answers 0 for any other character and the value becomes -1. A null
  // text makes the result null, which is why the step that uses this filters such rows out.
  const [c3, c4, c5, c6, c7, c8, c9, c10] = [3, 4, 5, 6, 7, 8, 9, 10].map((index) => sixBits(text, index));
  // Four characters carry three bytes. The third character's upper four bits still belong to the
  // second byte, so only its lower two count here, above the six of the fourth. For a text that
  // starts with "AwgF", g is 32 and F is 5: (32 & 3) << 6 | 5 gives 5. That is not above 127, so
  // no further byte is looked at and the message is number 5. The outer brackets matter, because
  // each piece is later masked and compared as a whole.
  const bytes = [
    `((${c3} & 3) << 6 | ${c4})`,
    `(${c5} << 2 | ${c6} >> 4)`,
    `((${c6} & 15) << 4 | ${c7} >> 2)`,
    `((${c7} & 3) << 6 | ${c8})`,
    `(${c9} << 2 | ${c10} >> 4)`,
  ];
  // Folding from the right puts the first byte outermost, with the text for the following ones
  // nested in its CASE, so a byte counts only if the one before it has its eighth bit set. The
  // innermost rest is "0", which ends the chain after the fifth byte whatever its eighth bit says.
  // Each level repeats its own byte but holds the rest just once, so the SQL grows evenly with the
  // number of bytes. In read_message the result is half of the primary key: rows come in the order
  // of their numbers and duplicates are ignored, so the event stored first keeps the place.
  return bytes.reduceRight(
    (rest, byte) => `((${byte} & 127) + CASE WHEN ${byte} > 127 THEN (${rest}) << 7 ELSE 0 END)`,
    "0",
  );
}

/**
 * The schema of an account's `store.db`, which holds what the homeserver has too: a damaged one is thrown away and filled
 * anew. A room has a number of its own in every table, which keeps rows short; number 0 is the account itself where a
 * table allows it. "Sealed" columns hold what the session's vault sealed.
 */
export const SESSION_TABLES: Migrations = [
  `
  -- Single values: the sync position, push rules, and what a family keeps under its own name ("rooms/places"), mostly as
  -- JSON.
  CREATE TABLE meta (name TEXT PRIMARY KEY, value) WITHOUT ROWID;

  CREATE TABLE room (
    number INTEGER PRIMARY KEY,
    room_id TEXT NOT NULL UNIQUE,
    membership TEXT NOT NULL DEFAULT 'leave',     -- the reader's own: join, invite, knock, leave, ban
    last_activity INTEGER NOT NULL DEFAULT 0,     -- the time of the newest event that counts as activity
    notification_count INTEGER NOT NULL DEFAULT 0, -- as the homeserver counts them
    highlight_count INTEGER NOT NULL DEFAULT 0,
    joined_count INTEGER,                          -- none until the homeserver told them
    invited_count INTEGER,
    heroes TEXT,                                   -- JSON list of user ids
    encryption TEXT,                               -- JSON content of m.room.encryption; never taken back
    whole_members INTEGER NOT NULL DEFAULT 0,      -- 1 when every member's state is here
    summary TEXT                                   -- JSON, written by the rooms' family in the sync's transaction
  );

  CREATE TABLE state (
    room INTEGER NOT NULL,
    type TEXT NOT NULL,
    state_key TEXT NOT NULL,
    event TEXT NOT NULL,                           -- the whole event as JSON
    membership TEXT,                               -- of m.room.member events only
    PRIMARY KEY (room, type, state_key)
  ) WITHOUT ROWID;
  CREATE INDEX state_member ON state (state_key, membership) WHERE membership IS NOT NULL;

  -- An unbroken run of a room's history. The live one has the highest number and no \`after\`.
  CREATE TABLE segment (
    room INTEGER NOT NULL,
    segment INTEGER NOT NULL,
    before TEXT,                                   -- the paging position at its old end; none at the room's beginning
    after TEXT,                                    -- the sync's position at its new end; none for the live segment
    PRIMARY KEY (room, segment)
  ) WITHOUT ROWID;

  CREATE TABLE event (
    number INTEGER PRIMARY KEY,
    room INTEGER NOT NULL,
    segment INTEGER NOT NULL,
    position INTEGER NOT NULL,                     -- order within the segment; may be negative
    event_id TEXT NOT NULL UNIQUE,
    sender TEXT NOT NULL,
    time INTEGER NOT NULL,
    type TEXT NOT NULL,                            -- the clear type once it is known
    state_key TEXT,
    relation TEXT,                                 -- the event id that it relates to, and how
    relation_type TEXT,
    transaction_id TEXT,                           -- of events that this device sent
    event TEXT NOT NULL,                           -- JSON as the homeserver gave it
    clear BLOB,                                    -- sealed JSON of an encrypted event's clear type and content
    undecrypted TEXT                               -- why it could not be decrypted so far
  );
  CREATE INDEX event_position ON event (room, segment, position);
  CREATE INDEX event_relation ON event (relation, relation_type) WHERE relation IS NOT NULL;
  CREATE INDEX event_undecrypted ON event (room, event ->> '$.content.session_id') WHERE undecrypted IS NOT NULL;

  CREATE TABLE receipt (
    room INTEGER NOT NULL,
    user_id TEXT NOT NULL,
    type TEXT NOT NULL,                            -- m.read or m.read.private
    thread TEXT NOT NULL,                          -- '' for the whole room, 'main', or the thread's root
    event_id TEXT NOT NULL,
    time INTEGER NOT NULL,
    PRIMARY KEY (room, user_id, type, thread)
  ) WITHOUT ROWID;

  -- Messages of others that mention the reader, found by the push rules.
  CREATE TABLE mention (
    event_id TEXT PRIMARY KEY,
    room INTEGER NOT NULL,
    time INTEGER NOT NULL,
    removed INTEGER NOT NULL DEFAULT 0             -- 1 when the reader took it out of the inbox
  ) WITHOUT ROWID;
  CREATE INDEX mention_time ON mention (time);
  CREATE INDEX mention_room ON mention (room, time);

  CREATE TABLE account_data (
    room INTEGER NOT NULL,                         -- 0 for the account's own
    type TEXT NOT NULL,
    content TEXT NOT NULL,
    PRIMARY KEY (room, type)
  ) WITHOUT ROWID;

  CREATE TABLE outbox (
    number INTEGER PRIMARY KEY AUTOINCREMENT,      -- the order of sending
    transaction_id TEXT NOT NULL UNIQUE,
    room INTEGER NOT NULL,
    thread TEXT,
    type TEXT NOT NULL,
    content BLOB NOT NULL,                         -- sealed
    state TEXT NOT NULL,
    staged_file TEXT,
    error TEXT,
    event_id TEXT,
    time INTEGER NOT NULL
  );
  CREATE INDEX outbox_room ON outbox (room, number);

  CREATE TABLE draft (
    room INTEGER NOT NULL,
    thread TEXT NOT NULL,                          -- '' for the room itself
    content BLOB NOT NULL,                         -- sealed
    time INTEGER NOT NULL,
    PRIMARY KEY (room, thread)
  ) WITHOUT ROWID;

  -- The files of the media folder.
  CREATE TABLE media (
    source TEXT NOT NULL,                          -- the content address
    variant TEXT NOT NULL,                         -- 'whole', or a thumbnail's size
    file TEXT NOT NULL,
    bytes INTEGER NOT NULL,
    used INTEGER NOT NULL,
    PRIMARY KEY (source, variant)
  ) WITHOUT ROWID;

  -- People's public profiles as last heard.
  CREATE TABLE profile (
    user_id TEXT PRIMARY KEY,
    content TEXT NOT NULL,
    time INTEGER NOT NULL
  ) WITHOUT ROWID;
  `,
  `
  -- What was taken in before events were checked, so that no row stands in the way of those beside it.
  DELETE FROM event WHERE CASE WHEN json_valid(event) THEN json_type(event, '$.type') IS NOT 'text'
    OR json_type(event, '$.sender') IS NOT 'text' OR json_type(event, '$.content') IS NOT 'object' ELSE 1 END;
  DELETE FROM state WHERE CASE WHEN json_valid(event) THEN json_type(event, '$.sender') IS NOT 'text'
    OR json_type(event, '$.content') IS NOT 'object' ELSE 1 END;

  -- No event is of a time after the year 3000.
  UPDATE event SET time = unixepoch() * 1000, event = json_set(event, '$.origin_server_ts', unixepoch() * 1000)
    WHERE time > 32503680000000;
  UPDATE state SET event = json_set(event, '$.origin_server_ts', unixepoch() * 1000)
    WHERE event ->> '$.origin_server_ts' > 32503680000000;
  UPDATE receipt SET time = unixepoch() * 1000 WHERE time > 32503680000000;
  UPDATE mention SET time = unixepoch() * 1000 WHERE time > 32503680000000;
  UPDATE room SET last_activity = unixepoch() * 1000 WHERE last_activity > 32503680000000;

  -- A room is encrypted also when its settings are gone.
  UPDATE room SET encryption = '{}' WHERE encryption IS NULL
    AND EXISTS (SELECT 1 FROM state WHERE state.room = room.number AND type = 'm.room.encryption' AND state_key = '');
  `,
  OWN_TAKEN_OUT,
  `
  -- The search index: the messages among 256 events each, by their numbers, and when the oldest and the newest were sent.
  CREATE TABLE search_block (number INTEGER PRIMARY KEY, oldest INTEGER NOT NULL, newest INTEGER NOT NULL);
  CREATE TABLE search_text (block INTEGER PRIMARY KEY, filter BLOB NOT NULL, messages BLOB NOT NULL);  -- both sealed
  -- Numbers of messages that came or changed since their block was written.
  CREATE TABLE search_due (number INTEGER PRIMARY KEY);

  INSERT INTO search_due SELECT number FROM event
    WHERE state_key IS NULL AND type IN (${SEARCHED_AT_FIRST});
  INSERT INTO search_block SELECT number / 256, min(time), max(time) FROM search_due JOIN event USING (number)
    GROUP BY number / 256;
  CREATE TRIGGER search_new AFTER INSERT ON event ${dueForSearch(SEARCHED_AT_FIRST)}
  CREATE TRIGGER search_changed AFTER UPDATE OF type, event, clear ON event ${dueForSearch(SEARCHED_AT_FIRST)}
  `,
  `
  -- The rooms' own messages: neither edits nor reactions, replies in threads or what was deleted.
  CREATE INDEX event_message ON event (room, segment, position, sender)
    WHERE (type IN ('m.room.message', 'm.room.encrypted', 'm.sticker', 'm.poll.start', 'org.matrix.msc3381.poll.start')
    AND state_key IS NULL AND coalesce(relation_type, '') NOT IN ('m.replace', 'm.thread', 'm.annotation', 'm.reference')
    AND event ->> '$.unsigned.redacted_because' IS NULL) IS TRUE;
  `,
  `
  -- Polls are found by their questions, as messages are by their texts.
  INSERT OR IGNORE INTO search_due SELECT number FROM event
    WHERE state_key IS NULL AND type IN (${SEARCHED_SINCE});
  INSERT INTO search_block SELECT number / 256, min(time), max(time) FROM search_due JOIN event USING (number)
    WHERE true GROUP BY number / 256
    ON CONFLICT DO UPDATE SET oldest = min(oldest, excluded.oldest), newest = max(newest, excluded.newest);
  CREATE TRIGGER search_new_poll AFTER INSERT ON event ${dueForSearch(SEARCHED_SINCE)}
  CREATE TRIGGER search_changed_poll AFTER UPDATE OF type, event, clear ON event ${dueForSearch(SEARCHED_SINCE)}
  `,
  `
  -- Under which event an encrypted message was first read. It outlives the event's content.
  CREATE TABLE read_message (
    session TEXT NOT NULL,                         -- of the key
    message INTEGER NOT NULL,                      -- which one of those under that key
    event_id TEXT NOT NULL,
    PRIMARY KEY (session, message)
  ) WITHOUT ROWID;
  INSERT OR IGNORE INTO read_message SELECT session, ${messageIndexOf("text")}, event_id FROM (
    SELECT event ->> '$.content.session_id' AS session, event ->> '$.content.ciphertext' AS text, event_id, number
    FROM event WHERE clear IS NOT NULL
  ) WHERE session IS NOT NULL AND text IS NOT NULL ORDER BY number;
  `,
  `
  -- What the push rules make of others' messages where it is not the usual. Of the room's own: 0 when they keep it silent.
  -- Of replies in threads that they let through: 1 when the reader takes part there, 2 while that is not known.
  ALTER TABLE event ADD COLUMN waits INTEGER;
  CREATE INDEX event_waits ON event (waits, room, segment, position, sender) WHERE waits IS NOT NULL;
  `,
  `
  -- Each start looks whether what was on its way has arrived.
  CREATE INDEX event_transaction ON event (transaction_id) WHERE transaction_id IS NOT NULL;
  `,
  `
  -- Some were read around a single message, and nobody knows what lies between them and the others.
  UPDATE segment SET after = '' WHERE after IS NOT NULL;
  `,
  `
  -- What the homeserver counts in threads stands apart, where it knows to tell that.
  ALTER TABLE room ADD COLUMN thread_notification_count INTEGER NOT NULL DEFAULT 0;
  `,
];
