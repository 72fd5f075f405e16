/*
 * Builds the attention, rooms, people and inbox families over one plain session and merges their
 * operations into a single object for a test. The families start on the session's context first,
 * and nothing arrives until `sync` is called. What they then report reaches the test through small
 * followers that keep the latest state and hand out a getter for it.
 */
import { onTestFinished } from "vitest";
import { watchAttention } from "../matrix-core/attention/room-attention.ts";
import type { PersonTrust } from "../matrix-core/crypto/person-trust.ts";
import { startInbox } from "../matrix-core/inbox/inbox.ts";
import type { Follower } from "../matrix-core/interface.ts";
import { startPeople } from "../matrix-core/people/people.ts";
import { startRooms } from "../matrix-core/rooms/rooms.ts";
import { EventSource } from "../matrix-core/timeline/event-source.ts";
import { startReading } from "../matrix-core/timeline/reading.ts";
import { type ListedRoom, wholeRoom } from "../shared/core-port/listed-room.ts";
import type { Rail, RoomSummary } from "../shared/core-port/rooms.ts";
import type { RoomListStream } from "../shared/core-port/streams.ts";
import { apply, type Batch, withRows } from "../shared/list-diff.ts";
import type { TestAccount } from "./homeserver.ts";
import { newSettings } from "./new-settings.ts";
import { plainSession } from "./plain-session.ts";

/**
 * Stands in where people need trust data: everybody counts as not verified, and following gives
 * back a stop function that does nothing.
 */
const NO_TRUST: PersonTrust = {
  verificationOf: async () => "NotVerified",
  learn: async () => undefined,
  follow: () => () => undefined,
};

/**
 * An account with its rooms, people and inbox, as the core has them, but without encryption. It closes with its test,
 * where the test has not closed it before.
 */
export function plainReader(account: TestAccount, folder?: string) {
  const session = plainSession(account, folder);
  const attention = watchAttention(session.context);
  const rooms = startRooms(session.context, attention, {
    recentRooms: () => [],
    settings: newSettings(),
    messagesSettled: async () => undefined,
  });
  const people = startPeople(session.context, rooms.book, NO_TRUST);
  const messages = { source: new EventSource(session.context), ...startReading(session.context) };
  const inbox = startInbox(session.context, attention, rooms, messages, people);
  // Runs in the reverse order of the start, so that each family closes before what it was given.
  // The session comes last because it closes the databases.
  const end = async (): Promise<void> => {
    inbox.close();
    people.close();
    rooms.close();
    attention.close();
    await session.close();
  };
  let ended: Promise<void> | undefined;
  const close = (): Promise<void> => {
    // Keeps the first call's promise, so a close by the test and the one at its end share a single
    // run, and both wait for it.
    ended ??= end();
    return ended;
  };
  onTestFinished(close);
  return {
    context: session.context,
    sync: session.sync,
    ...rooms.operations,
    ...people.operations,
    ...inbox.operations,
    letIn: rooms.letIn,
    goOnIn: rooms.book.goOnIn,
    list(name: RoomListStream) {
      // Each call of `list` starts a following of its own, with its own rows.
      const rows = listRows((take) => rooms.operations.followRoomList(name, take));
      return { rows, names: () => rows().map((row) => row.displayName) };
    },
    rail: latest<Rail>((take) => rooms.operations.followRail(take)),
    close,
  };
}

export type PlainReader = ReturnType<typeof plainReader>;

/** A plain reader whose first sync is in the store. */
export async function syncedReader(account: TestAccount): Promise<PlainReader> {
  const reader = plainReader(account);
  await reader.sync();
  return reader;
}

/** Follows something and gives what came last. */
export function latest<Value>(follow: (take: (value: Value) => void) => Follower): () => Value | undefined {
  // Stays undefined until the first value is told.
  let value: Value | undefined;
  follow((next) => {
    value = next;
  });
  return () => value;
}

/** Follows a list of rooms and gives its rows as they are. */
export function listRows(
  follow: (take: (changes: Batch<ListedRoom>) => void) => Follower,
): () => readonly RoomSummary[] {
  let rows: readonly RoomSummary[] = [];
  follow((changes) => {
    // A batch holds changes to the rows before it, not the whole list, so each must be applied
    // once and in order. The listed rooms in it are made whole first.
    rows = apply(rows, withRows(changes, wholeRoom));
  });
  return () => rows;
}
