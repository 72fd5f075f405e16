import type { RoomView } from "../matrix-core/events/room-view.ts";
import { Vault } from "../matrix-core/secrets/vault.ts";
import { ChangeFeed } from "../matrix-core/session/changes.ts";
import { HomeserverError } from "../matrix-core/session/homeserver-error.ts";
import type { SessionContext } from "../matrix-core/session/session-context.ts";
import { Database } from "../matrix-core/storage/database.ts";
import { EventStore } from "../matrix-core/storage/event-store.ts";
import { RoomStore } from "../matrix-core/storage/room-store.ts";
import { SESSION_TABLES } from "../matrix-core/storage/session-tables.ts";
import { applySync, syncPosition } from "../matrix-core/sync/sync-apply.ts";
import { EventSource } from "../matrix-core/timeline/event-source.ts";
import type { History } from "../matrix-core/timeline/history.ts";
import { roomHistory } from "../matrix-core/timeline/room-history.ts";
import { LateServer } from "./late-server.ts";

const ROOM = "!room:test";
const READER = "@kim:test";
const ENCRYPTION = {
  takeKeys: async () => undefined,
  decrypt: async () => ({ locked: "keys" as const }),
  afterSync: () => undefined,
};

interface Wandering {
  /** Of so many messages one comes late. */
  readonly lateOneIn: number;
  /** By so many others at most. */
  readonly latest: number;
  /** How many messages the sync tells at once. */
  readonly toldAtOnce: number;
}

/**
 * A reader who goes back and forth in a room, comes to older messages from elsewhere, is away, leaves and comes back, while
 * others talk, requests fail and the app ends at any moment. Gives what is wrong in the end with what they find.
 */
export async function wander(seed: number, { lateOneIn, latest, toldAtOnce }: Wandering): Promise<readonly string[]> {
  let state = seed * 7919;
  const upTo = (count: number): number => {
    state = (Math.imul(state, 1103515245) + 12345) & 0x7fffffff;
    return (state >> 8) % count;
  };
  const oneIn = (count: number): boolean => upTo(count) === 0;

  const server = new LateServer();
  let isCalm = false;
  let held: (() => void)[] = [];
  /** An answer that may be lost, or come after others. */
  const answer = async <Answer>(make: () => Answer): Promise<Answer> => {
    const made = make();
    if (isCalm) return made;
    if (oneIn(10)) throw new HomeserverError({ kind: "Network", message: "lost" });
    if (oneIn(5)) await new Promise<void>((resolve) => held.push(resolve));
    return made;
  };
  const homeserver = {
    messages: (_: string, query: Parameters<LateServer["messages"]>[0]) => answer(() => server.messages(query)),
    context: (_: string, eventId: string) => answer(() => server.context(eventId)),
  };
  const database = new Database(":memory:", SESSION_TABLES);
  const rooms = new RoomStore(database);
  const events = new EventStore(database, new Vault(new Uint8Array(32)));
  const stores = { userId: READER, database, rooms, events, changes: new ChangeFeed() };
  const context = { ...stores, own: database, homeserver, encryption: ENCRYPTION } as unknown as SessionContext;
  const view = { room: rooms.ensure(ROOM), roomId: ROOM } as RoomView;

  let source = new EventSource(context);
  let histories: History[] = [];
  let membership: "join" | "leave" = "join";
  /** Whoever has just come is told of the room as if it were new. */
  let isNew = false;
  const sync = async (): Promise<void> => {
    const since = syncPosition(rooms);
    const told = server.sync(isNew ? undefined : since, since === undefined ? 5 : toldAtOnce);
    // A room that the reader has left is not open any more.
    if (isNew || membership === "leave") histories = [];
    isNew = false;
    const answer = { next_batch: server.now, rooms: told ? { [membership]: { [ROOM]: told } } : {} };
    await applySync(answer, since, stores, ENCRYPTION);
    // An open timeline looks at once.
    for (const history of histories) history.ids();
  };
  const move = (to: "join" | "leave"): void => {
    membership = to;
    server.say({ more: { type: "m.room.member", sender: READER, state_key: READER, content: { membership } } });
  };
  const grow = (count: number, isHidden = false): void => {
    for (let said = 0; said < count; said += 1) {
      server.say({ late: latest > 0 && oneIn(lateOneIn) ? 1 + upTo(latest) : 0, isHidden: isHidden || oneIn(30) });
    }
  };
  const open = async (eventId?: string): Promise<void> => {
    const opened = histories;
    opened.push(await roomHistory(context, source, view, eventId));
  };
  const onTheWay = new Set<Promise<void>>();
  const begin = (work: Promise<unknown> | undefined): void => {
    const done = Promise.resolve(work).then(
      () => void onTheWay.delete(done),
      (error: unknown) => {
        onTheWay.delete(done);
        if (!(error instanceof HomeserverError)) throw error;
      },
    );
    onTheWay.add(done);
  };

  grow(60);
  await sync();
  for (let round = 0; round < 80; round += 1) {
    const history = histories[upTo(Math.max(1, histories.length))];
    const ids = history?.ids() ?? [];
    const choice = upTo(24);
    if (choice < 4) grow(upTo(70));
    else if (oneIn(60)) grow(250, true);
    else if (choice < 8) await sync();
    else if (choice < 9) begin(open());
    else if (choice < 11) {
      await sync();
      begin(open(server.eventIds[upTo(server.eventIds.length)]));
    } else if (choice < 15) begin(history?.older(1 + upTo(60)));
    else if (choice < 18) begin(history?.newer(1 + upTo(60)));
    else if (choice < 19) begin(history?.closeGap());
    else if (choice < 20 && ids.length > 0) history?.beginWith(ids[upTo(ids.length)] ?? "");
    else if (choice < 21 && ids.length > 0) history?.endWith(ids[upTo(ids.length)] ?? "");
    else if (choice < 22) history?.toPresent();
    else if (choice < 23 && oneIn(2)) server.miss(upTo(200));
    else if (oneIn(4)) {
      await sync();
      move("leave");
      // On another device they may be back before this one hears of it.
      if (oneIn(2)) await sync();
      grow(upTo(100));
      move("join");
      isNew = true;
    } else if (oneIn(3)) {
      // The app ends, and with it whatever is under way.
      [histories, held] = [[], []];
      onTheWay.clear();
      source = new EventSource(context);
    }
    if (oneIn(2)) for (const release of held.splice(0)) release();
    await new Promise(setImmediate);
  }
  isCalm = true;
  for (const release of held.splice(0)) release();
  await Promise.all(onTheWay);
  await sync();

  const wrong: string[] = [];
  const check = async (what: string, history: History): Promise<void> => {
    for (let page = 0; page < 500 && !history.isLive; page += 1) await history.newer(100);
    for (let page = 0; page < 500 && !history.isComplete; page += 1) await history.older(100);
    const found = history.ids();
    const all = server.eventIds;
    const known = new Set(found);
    const missing = all.filter(
      (eventId) => !known.has(eventId) && !(what !== "the room" && eventId.includes("missed")),
    );
    if (missing.length > 0) wrong.push(`seed ${seed}: ${what} lacks ${missing.join(" ")}`);
    if (known.size < found.length) wrong.push(`seed ${seed}: ${what} has some twice`);
    const order = new Map(all.map((eventId, index) => [eventId, index]));
    const inTime = found.filter((eventId) => !/late|missed/.test(eventId));
    const swapped = inTime.filter(
      (eventId, index) => (order.get(eventId) ?? 0) < (order.get(inTime[index - 1] ?? "") ?? 0),
    );
    if (swapped.length > 0) wrong.push(`seed ${seed}: ${what} has out of order ${swapped.join(" ")}`);
  };
  for (const [index, history] of histories.entries()) await check(`open timeline ${index}`, history);
  await check("the room", await roomHistory(context, source, view, undefined));
  database.close();
  return wrong;
}
