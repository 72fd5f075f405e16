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

  /** One of the open timelines, with one of its events. */
  const reading = (): { readonly history?: History | undefined; readonly eventId: string } => {
    const history = histories[upTo(Math.max(1, histories.length))];
    const ids = history?.ids() ?? [];
    return { history, eventId: ids[upTo(Math.max(1, ids.length))] ?? "" };
  };
  const comeBack = async (): Promise<void> => {
    await sync();
    move("leave");
    // On another device they may be back before this one hears of it.
    if (oneIn(2)) await sync();
    grow(upTo(100));
    move("join");
    isNew = true;
  };
  const restart = (): void => {
    // With the app whatever is under way has ended.
    [histories, held] = [[], []];
    onTheWay.clear();
    source = new EventSource(context);
  };
  const letGo = (): void => {
    const { history, eventId } = reading();
    if (eventId === "") return;
    if (oneIn(2)) history?.beginWith(eventId);
    else history?.endWith(eventId);
  };
  /** What happens, and how often of a hundred times. */
  const doings: readonly (readonly [number, () => unknown])[] = [
    [17, () => grow(upTo(70))],
    [1, () => grow(250, true)],
    [17, sync],
    [5, () => begin(open())],
    [8, () => sync().then(() => begin(open(server.eventIds[upTo(server.eventIds.length)])))],
    [16, () => begin(reading().history?.older(1 + upTo(60)))],
    [13, () => begin(reading().history?.newer(1 + upTo(60)))],
    [5, () => begin(reading().history?.closeGap())],
    [9, letGo],
    [4, () => reading().history?.toPresent()],
    [2, () => server.miss(upTo(200))],
    [1, comeBack],
    [2, restart],
  ];
  const plan = doings.flatMap(([often, doing]) => Array.from({ length: often }, () => doing));

  grow(60);
  await sync();
  for (let round = 0; round < 80; round += 1) {
    await plan[upTo(plan.length)]?.();
    if (oneIn(2)) for (const release of held.splice(0)) release();
    await new Promise(setImmediate);
  }
  isCalm = true;
  for (const release of held.splice(0)) release();
  await Promise.all(onTheWay);
  await sync();

  const wrong: string[] = [];
  for (const [index, history] of histories.entries()) {
    // What the homeserver has yet to fetch comes only to those who read backwards.
    const all = server.eventIds.filter((eventId) => !eventId.includes("missed"));
    wrong.push(...(await faultsOf(`open timeline ${index}`, history, all)));
  }
  const room = await roomHistory(context, source, view, undefined);
  wrong.push(...(await faultsOf("the room", room, server.eventIds)));
  database.close();
  return wrong.map((fault) => `seed ${seed}: ${fault}`);
}

/** Reads a timeline from its end to its beginning; gives what is wrong there. */
async function faultsOf(what: string, history: History, all: readonly string[]): Promise<readonly string[]> {
  for (let page = 0; page < 500 && !history.isLive; page += 1) await history.newer(100);
  for (let page = 0; page < 500 && !history.isComplete; page += 1) await history.older(100);
  const found = history.ids();
  const missing = all.filter((eventId) => !found.includes(eventId));
  const twice = found.filter((eventId, index) => found.indexOf(eventId) !== index);
  // What came late stands where it was told.
  const inTime = found.filter((eventId) => !/late|missed/.test(eventId)).map((eventId) => all.indexOf(eventId));
  const moved = inTime.filter((place, index) => place < (inTime[index - 1] ?? 0)).map((place) => all[place]);
  const faults = { "is missing": missing, "is there twice": twice, "is out of order": moved };
  return Object.entries(faults).flatMap(([fault, events]) =>
    events.length > 0 ? [`in ${what} ${fault}: ${events.join(" ")}`] : [],
  );
}
