import { isDeepStrictEqual } from "node:util";
import { Logger } from "../../shared/log.ts";
import { type Content, type MatrixEvent, text } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import { type Changes, changesOf, roomChange } from "../session/changes.ts";
import { unlessDone, whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext, WritingContext } from "../session/session-context.ts";

const log = new Logger("matrix-core/sync/own-step");

/*
 * What an errand changes of a room's state or of the reader's account data goes through this module, so that the outcome is
 * here before the next sync tells it, and no two changes of one thing undo each other:
 *
 * - `changeState` and `changeAccountData` where a part changes and the rest must stay: a role, a pin, the ignore list.
 * - `writeState` and `writeRoomData` where the whole content is new, such as a room's name.
 * - `takeOwnState`, `takeOwnAccountData` and `takeOwnStep` after a request of another kind, such as a ban.
 * - `showAccountData`, `showState` and `showMember` have it show at once. They are for an errand's `show`.
 */

type Stores = Pick<SessionContext, "database" | "rooms" | "changes">;
type OwnStores = Stores & Pick<SessionContext, "userId">;
type Writer = Stores & Pick<WritingContext, "events" | "homeserver" | "userId" | "turns" | "closing">;
/** Makes the new content of the one that the homeserver has, or nothing where that will do. */
type Change = (before: Content) => Content | undefined;

const MEMBER = "m.room.member";
/** So often somebody else can get in between. */
const MOST_MERGES = 5;
/** By then whoever changed the same thing at the same moment has done so too, and the homeserver has chosen. */
const SAME_MOMENT_MS = 2000;
const MOST_STEPS = 10;

/**
 * Takes in at once what the reader has just changed on the homeserver, whose next sync answer tells the same. So a view
 * that asks right after an operation sees the outcome. `write` runs in the step's transaction.
 */
export function takeOwnStep({ database, changes }: Stores, write: () => Changes): void {
  changes.step(database, write);
}

/** Takes in account data that the reader has just changed; without a room it is the account's own. */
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

/** Shows a change of account data until the function is called that this gives. */
export function showAccountData(
  stores: Stores,
  type: string,
  change: (content: Content) => Content,
  roomId?: string,
): () => void {
  const room = roomId === undefined ? 0 : stores.rooms.ensure(roomId);
  const changed = () => accountDataChange(type, room, roomId);
  return showing(stores, stores.rooms.expectContent(room, type, change), changed);
}

/** Shows a change of a part of a room's state until the function is called that this gives. */
export function showState(
  stores: Stores,
  roomId: string,
  type: string,
  change: (content: Content) => Content,
): () => void {
  const room = stores.rooms.ensure(roomId);
  const changed = () => changesOf(roomChange({ room, roomId, state: [{ type, state_key: "" }] }));
  return showing(stores, stores.rooms.expectContent(room, type, change), changed);
}

/** Has a room's lists of people show somebody as the reader has decided, until the function is called that this gives. */
export function showMember(stores: OwnStores, roomId: string, userId: string, content: Content): () => void {
  const room = stores.rooms.ensure(roomId);
  const state = [{ type: MEMBER, state_key: userId }];
  const end = stores.rooms.expectMember(room, userId, ownEvent(stores, room, MEMBER, userId, content));
  return showing(stores, end, () => changesOf(roomChange({ room, roomId, state })));
}

function showing(stores: Stores, end: () => void, changed: () => Changes): () => void {
  takeOwnStep(stores, changed);
  return () => {
    end();
    takeOwnStep(stores, changed);
  };
}

/**
 * Takes in how somebody is in a room now; for an errand's `learn`. Until all members are known the sync tells only of those whom
 * its messages need.
 */
export function learnMember(context: Stores & Pick<SessionContext, "homeserver">) {
  const { rooms, homeserver } = context;
  return async ({ roomId, userId }: { roomId: string; userId: string }, isBehind: boolean): Promise<void> => {
    const known = rooms.room(roomId);
    // Of a room that the reader made a moment ago the sync has yet to tell, and nobody else is there.
    if (!isBehind && (!known || known.wholeMembers)) return;
    const event = await homeserver.member(roomId, userId).catch(whereRefused(["NotFound"], () => undefined));
    if (!event) return;
    takeOwnStep(context, () => {
      const room = rooms.ensure(roomId);
      rooms.setState(room, event);
      return changesOf(roomChange({ room, roomId, state: [{ type: MEMBER, state_key: userId }] }));
    });
  };
}

/** Writes a whole state event and takes it in at once. Gives its id, as far as that is known. */
export function writeState(
  context: Writer,
  roomId: string,
  type: string,
  key: string,
  content: Content,
): Promise<string> {
  return context.turns.run(turnOf(roomId, type, key), () => putState(context, roomId, type, key, content));
}

/**
 * Changes a part of a state event. Changes of one event wait for one another, so that each keeps what the one before wrote.
 * Of what others change at the same moment nothing is lost either, and what they decide knowingly stays.
 */
export function changeState(context: Writer, roomId: string, type: string, key: string, change: Change): Promise<void> {
  const { homeserver, turns } = context;
  return turns.run(turnOf(roomId, type, key), async () => {
    let before = await homeserver.stateContent(roomId, type, key).catch(orEmpty);
    let last = before;
    for (let merges = 0; merges <= MOST_MERGES; merges += 1) {
      const content = change(before);
      // Of what says nothing new the homeserver makes no event.
      if (!content || isDeepStrictEqual(content, last)) return;
      const eventId = await putState(context, roomId, type, key, content);
      // Nobody else changes what is one person's.
      if (key !== "" || eventId === "") return;
      void keepBeside(context, { roomId, type, eventId }, change);
      // Somebody has written it after we had read it: their change is made to ours.
      const written = await homeserver.event(roomId, eventId).catch(() => undefined);
      const replaced = written?.unsigned?.prev_content;
      if (!replaced || isDeepStrictEqual(replaced, last)) return;
      last = content;
      before = replaced;
    }
  });
}

interface OwnEvent {
  readonly roomId: string;
  readonly type: string;
  readonly eventId: string;
}

/**
 * Makes a change once more where somebody else's event of the same moment stands in the place of ours, and was not built on
 * it: the homeserver took both for the next one after the same event, and chose.
 */
async function keepBeside(context: Writer, own: OwnEvent, change: Change): Promise<void> {
  const { homeserver, turns, closing } = context;
  const { roomId, type, eventId } = own;
  await pause(SAME_MOMENT_MS, closing);
  if (closing.aborted) return;
  const look = async (): Promise<void> => {
    const now = await homeserver.stateEvent(roomId, type, "");
    if (await isBuiltOn(homeserver, roomId, now, eventId)) return;
    const content = change(now.content);
    if (content && !isDeepStrictEqual(content, now.content)) await putState(context, roomId, type, "", content);
  };
  await turns.run(turnOf(roomId, type, ""), look).catch((error: unknown) => {
    log.debug("a change could not be looked at again", { roomId, type, error });
  });
}

/** Whether whoever wrote what stands there now knew our event; also where that can't be told. */
async function isBuiltOn(
  { event }: Pick<Writer["homeserver"], "event">,
  roomId: string,
  now: MatrixEvent,
  eventId: string,
): Promise<boolean> {
  const before = now.event_id === eventId ? undefined : (await event(roomId, eventId)).unsigned?.replaces_state;
  if (before === undefined) return true;
  let later = now;
  for (let steps = 0; steps < MOST_STEPS && later.event_id !== eventId; steps += 1) {
    const earlier = text(later.unsigned?.replaces_state);
    if (earlier === undefined) return true;
    if (earlier === before) return false;
    later = await event(roomId, earlier);
  }
  return true;
}

/**
 * Changes a part of the account's own data. The reader's other devices write it too, also while this has to wait, so it is
 * read right before it goes out.
 */
export function changeAccountData(context: Writer, type: string, change: Change): Promise<void> {
  const { homeserver, turns } = context;
  return turns.run(type, async () => {
    let content: Content | undefined;
    await homeserver.setAccountData(type, async () => {
      const before = await homeserver.accountData(type).catch(orEmpty);
      const next = change(before);
      // After a lost answer it may say so already, and what others have written since.
      content = next ?? (content && before);
      return next;
    });
    if (content) takeOwnAccountData(context, type, content);
  });
}

/** Writes a room's own piece of the account's data. */
export async function writeRoomData(context: Writer, roomId: string, type: string, content: Content): Promise<void> {
  await context.homeserver.setRoomAccountData(roomId, type, content);
  takeOwnAccountData(context, type, content, roomId);
}

const turnOf = (...event: readonly string[]): string => event.join(" ");

/** Gives the new event's id, as far as it is known. */
async function putState(context: Writer, roomId: string, type: string, key: string, content: Content): Promise<string> {
  const { homeserver } = context;
  const isThere = async (): Promise<boolean> =>
    isDeepStrictEqual(await homeserver.stateContent(roomId, type, key), content);
  const written = await homeserver.putState(roomId, type, key, content).catch(unlessDone(isThere));
  const event_id = written?.event_id ?? "";
  // A sync may have been quicker, and have told of somebody's newer one since.
  if (!context.events.byId(event_id)) takeOwnState(context, roomId, type, key, content, event_id);
  return event_id;
}

/** What was never written is empty. Any other refusal must not pass for that: everything would be written over. */
const orEmpty = whereRefused(["NotFound"], (): Content => ({}));

/** Takes in a state event that the homeserver made of a request of the reader's. */
export function takeOwnState(
  context: OwnStores,
  roomId: string,
  type: string,
  key: string,
  content: Content,
  eventId = "",
): void {
  const { rooms } = context;
  const room = rooms.numberOf(roomId);
  if (room === undefined) return;
  takeOwnStep(context, () => {
    const isKnown = eventId !== "" && rooms.state(room, type, key)?.event_id === eventId;
    if (!isKnown) rooms.setState(room, ownEvent(context, room, type, key, content, eventId));
    return changesOf(roomChange({ room, roomId, state: [{ type, state_key: key }] }));
  });
}

/** A state event as the homeserver makes it of a request of the reader's. */
function ownEvent(
  { rooms, userId }: OwnStores,
  room: number,
  type: string,
  key: string,
  content: Content,
  eventId = "",
): MatrixEvent {
  const before = rooms.state(room, type, key);
  return {
    event_id: eventId,
    type,
    state_key: key,
    sender: userId,
    origin_server_ts: Date.now(),
    content,
    unsigned: before ? { prev_content: before.content, replaces_state: before.event_id } : {},
  };
}
