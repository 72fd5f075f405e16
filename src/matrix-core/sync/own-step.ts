import { isDeepStrictEqual } from "node:util";
import type { Content } from "../matrix-event.ts";
import { type Changes, changesOf, roomChange } from "../session/changes.ts";
import { HomeserverError, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";

/*
 * What the reader changes of a room's state or of their account's data goes through this module, so that the outcome is here
 * before the next sync tells it, and no two changes of one thing undo each other:
 *
 * - `changeState` and `changeAccountData` where a part changes and the rest must stay: a role, a pin, the ignore list.
 * - `writeState` where the whole content is new, such as a room's name.
 * - `takeOwnState`, `takeOwnAccountData` and `takeOwnStep` after a request of another kind, such as a ban.
 * - for an optimistic update, which the reader sees at once: `showMeanwhile` round the writing of account data,
 *   `changeStateAtOnce` in place of `changeState`, and `withoutMeanwhile` round the request that puts somebody out of a room.
 */

type Stores = Pick<SessionContext, "database" | "rooms" | "changes">;
type Writer = Stores & Pick<SessionContext, "events" | "homeserver" | "userId" | "turns">;

/**
 * Takes in at once what the reader has just changed on the homeserver, whose next sync answer tells the same. So a view
 * that asks right after an operation sees the outcome. `write` runs in the step's transaction.
 */
export function takeOwnStep({ database, changes }: Stores, write: () => Changes): void {
  changes.step(database, write);
}

/** The same for account data; without a room it is the account's own. */
export function takeOwnAccountData(stores: Stores, type: string, content: Content, roomId?: string): void {
  takeOwnStep(stores, () => {
    const room = roomId === undefined ? 0 : stores.rooms.ensure(roomId);
    stores.rooms.setAccountData(room, type, content);
    return accountDataChange(type, room, roomId);
  });
}

const accountDataChange = (type: string, room: number, roomId: string | undefined): Changes =>
  roomId === undefined
    ? { ...changesOf(), accountData: [type] }
    : changesOf(roomChange({ room, roomId, accountData: [type] }));

/**
 * Shows a change of account data from now on until `write` has ended. By then the homeserver has it and the store too, or it
 * is gone again.
 */
export function showMeanwhile(
  stores: Stores,
  type: string,
  change: (content: Content) => Content,
  write: () => Promise<void>,
  roomId?: string,
): Promise<void> {
  const room = roomId === undefined ? 0 : stores.rooms.ensure(roomId);
  const expect = () => stores.rooms.expectContent(room, type, change);
  return meanwhile(stores, expect, () => accountDataChange(type, room, roomId), write);
}

/** The same for a part of a room's state, which `changeState` writes. */
export function changeStateAtOnce(
  context: Writer,
  roomId: string,
  type: string,
  change: (before: Content) => Content,
): Promise<void> {
  const room = context.rooms.ensure(roomId);
  const expect = () => context.rooms.expectContent(room, type, change);
  const changed = () => changesOf(roomChange({ room, roomId, state: [{ type, state_key: "" }] }));
  return meanwhile(context, expect, changed, () => changeState(context, roomId, type, "", change));
}

/**
 * Has a room's lists of people without somebody from now on until `write` has ended. By then they are gone from the one
 * that they were in, or back.
 */
export function withoutMeanwhile(
  stores: Stores,
  roomId: string,
  userId: string,
  write: () => Promise<void>,
): Promise<void> {
  const room = stores.rooms.ensure(roomId);
  const state = [{ type: "m.room.member", state_key: userId }];
  const expect = () => stores.rooms.expectGone(room, userId);
  return meanwhile(stores, expect, () => changesOf(roomChange({ room, roomId, state })), write);
}

async function meanwhile(
  stores: Stores,
  expect: () => () => void,
  changed: () => Changes,
  write: () => Promise<void>,
): Promise<void> {
  const end = expect();
  takeOwnStep(stores, changed);
  try {
    await write();
  } finally {
    end();
    takeOwnStep(stores, changed);
  }
}

/** Writes a whole state event and takes it in at once. */
export function writeState(
  context: Writer,
  roomId: string,
  type: string,
  key: string,
  content: Content,
): Promise<void> {
  return context.turns.run(turnOf(roomId, type, key), () => putState(context, roomId, type, key, content));
}

/**
 * Changes a part of a state event: `change` makes the new content of the one that the homeserver has, or nothing where that
 * will do. Changes of one event wait for one another, so that each keeps what the one before wrote.
 */
export function changeState(
  context: Writer,
  roomId: string,
  type: string,
  key: string,
  change: (before: Content) => Content | undefined,
): Promise<void> {
  return context.turns.run(turnOf(roomId, type, key), async () => {
    const content = change(await context.homeserver.stateContent(roomId, type, key).catch(orEmpty));
    if (content) await putState(context, roomId, type, key, content);
  });
}

/** The same for a piece of the account's own data, which the reader's other devices write too. */
export function changeAccountData(
  context: Writer,
  type: string,
  change: (before: Content) => Content | undefined,
): Promise<void> {
  return context.turns.run(type, async () => {
    const content = change(await context.homeserver.accountData(type).catch(orEmpty));
    if (!content) return;
    await context.homeserver.setAccountData(type, content);
    takeOwnAccountData(context, type, content);
  });
}

const turnOf = (...event: readonly string[]): string => event.join(" ");

async function putState(context: Writer, roomId: string, type: string, key: string, content: Content): Promise<void> {
  const { event_id } = await context.homeserver.putState(roomId, type, key, content).catch(async (error: unknown) => {
    const mayBeDone = error instanceof HomeserverError && error.mayBeDone;
    const now = mayBeDone && (await context.homeserver.stateContent(roomId, type, key).catch(() => undefined));
    if (!isDeepStrictEqual(now, content)) throw error;
    return { event_id: "" };
  });
  // A sync may have been quicker, and have told of somebody's newer one since.
  if (!context.events.byId(event_id)) takeOwnState(context, roomId, type, key, content, event_id);
}

/** What was never written is empty. Any other refusal must not pass for that: everything would be written over. */
const orEmpty = whereRefused(["NotFound"], (): Content => ({}));

/** Takes in a state event that the homeserver made of a request of the reader's. */
export function takeOwnState(
  context: Stores & Pick<SessionContext, "userId">,
  roomId: string,
  type: string,
  key: string,
  content: Content,
  eventId = "",
): void {
  const { rooms, userId } = context;
  const room = rooms.numberOf(roomId);
  if (room === undefined) return;
  takeOwnStep(context, () => {
    const before = rooms.state(room, type, key);
    if (before?.event_id !== eventId || eventId === "") {
      const unsigned = before ? { prev_content: before.content, replaces_state: before.event_id } : {};
      const event = {
        event_id: eventId,
        type,
        state_key: key,
        sender: userId,
        origin_server_ts: Date.now(),
        content,
        unsigned,
      };
      rooms.setState(room, event);
    }
    return changesOf(roomChange({ room, roomId, state: [{ type, state_key: key }] }));
  });
}
