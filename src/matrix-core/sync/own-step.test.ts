/*
 * Runs the operations of own-step against a small fake homeserver and real stores in memory. The
 * fake keeps a single content for whatever type or room is asked for and waits a few milliseconds
 * for each read and write, so that calls made together really overlap. The cases look either at
 * what the homeserver ends up with, by `kept`, or at what the room store shows.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import type { Content, MatrixEvent } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { ChangeFeed } from "../session/changes.ts";
import type { Homeserver } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { Turns } from "../session/turns.ts";
import { Database } from "../storage/database.ts";
import { EventStore } from "../storage/event-store.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { changeAccountData, changeState, showAccountData, writeState } from "./own-step.ts";

/** A homeserver that takes its time for every answer and may refuse to read. */
function slowHomeserver(refusal?: ConstructorParameters<typeof HomeserverError>[0]) {
  let kept: Content | undefined;
  /** What each event took the place of. */
  const replaced = new Map<string, Content | undefined>();
  // Serves room state and account data alike. Before the first write it refuses with "NotFound",
  // the one refusal that the code under test takes for empty content.
  const read = async (): Promise<Content> => {
    await sleep(5);
    if (refusal) throw new HomeserverError(refusal);
    if (!kept) throw new HomeserverError({ kind: "NotFound", message: "nothing was written" });
    return kept;
  };
  // The id is chosen after the wait and recorded without another one, so two overlapping writes
  // can't get the same id.
  const write = async (content: Content): Promise<{ event_id: string }> => {
    await sleep(5);
    const event_id = `$${replaced.size + 1}`;
    replaced.set(event_id, kept);
    kept = content;
    return { event_id };
  };
  const homeserver: Partial<Homeserver> = {
    stateContent: read,
    // `changeState` compares this `prev_content` with what it had read, and so finds out that
    // somebody else wrote in between.
    event: async (_, event_id) => {
      const unsigned = { prev_content: replaced.get(event_id) } as NonNullable<MatrixEvent["unsigned"]>;
      return { event_id, type: "t", sender: "@kim:x", origin_server_ts: 1, content: {}, unsigned };
    },
    accountData: read,
    putState: (_, __, ___, content) => write(content as Content),
    // The content is made before the write begins, so a change that throws leaves `kept` as it
    // was.
    setAccountData: async (_, make) => write((await make()) as Content),
  };
  const database = new Database(":memory:", SESSION_TABLES);
  const context = {
    userId: "@kim:x",
    homeserver: homeserver as Homeserver,
    database,
    rooms: new RoomStore(database),
    events: new EventStore(database, new Vault(new Uint8Array(32))),
    changes: new ChangeFeed(),
    turns: new Turns(),
    closing: new AbortController().signal,
  };
  return { context, kept: () => kept };
}

test("changes of one event at once are all kept, and what was never written is empty", async () => {
  const names = ["a", "b", "c"];
  const state = slowHomeserver();
  // The three changes share one turn. The first finds nothing and writes a, the second reads that
  // and adds b, the third adds c. Without turns all three would start from empty content and the
  // last would win.
  await Promise.all(
    names.map((name) => changeState(state.context, "!r", "t", "", (before) => ({ ...before, [name]: 1 }))),
  );
  expect(state.kept()).toEqual({ a: 1, b: 1, c: 1 });
  const data = slowHomeserver();
  // It is first in the queue on purpose: its failure must reach its own caller and still let the
  // three behind it run.
  const failing = changeAccountData(data.context, "t", () => {
    throw new Error("no such thing");
  });
  const kept = names.map((name) => changeAccountData(data.context, "t", (before) => ({ ...before, [name]: 1 })));
  await expect(failing).rejects.toThrow("no such thing");
  await Promise.all(kept);
  expect(data.context.rooms.accountData(0, "t")).toEqual({ a: 1, b: 1, c: 1 });
});

test("of what two people change at the same moment nothing is lost, and what is decided knowingly stays", async () => {
  const { context, kept } = slowHomeserver();
  // The same homeserver, but turns of their own, so the two don't wait for each other, as with two
  // people.
  const colleague = { ...context, turns: new Turns() };
  const set = (by: typeof context, change: Content): Promise<void> =>
    changeState(by, "!r", "t", "", (before) => ({ ...before, ...change }));
  await set(context, { members: 0 });
  // Both read members: 0. Whoever writes second learns that their event replaced content they had
  // not read, makes their change to that and writes again, which brings closed and moderators
  // together.
  await Promise.all([set(context, { closed: true }), set(colleague, { moderators: 2 })]);
  expect(kept()).toEqual({ members: 0, closed: true, moderators: 2 });
  await set(colleague, { closed: false });
  expect(kept()).toEqual({ members: 0, closed: false, moderators: 2 });
});

test("what another device writes of the account's data after a lost answer stays", async () => {
  const { context } = slowHomeserver();
  const written: unknown[] = [];
  let kept: Content = {};
  const withOwn = (data: Content): Content | undefined => ("own" in data ? undefined : { ...data, own: 1 });
  const homeserver: Partial<Homeserver> = {
    accountData: async () => kept,
    // Asks for the content twice, as a repeated request does after a lost answer. Between the two
    // the first write has arrived and the phone has added its part.
    async setAccountData(_, make) {
      written.push(await make());
      kept = { own: 1, phone: 1 };
      written.push(await make());
      return undefined;
    },
  };
  await changeAccountData({ ...context, homeserver: homeserver as Homeserver }, "t", withOwn);
  // The second time there is nothing left to write, yet the store must take in what was read then,
  // or the phone's part would be missing until a sync.
  expect(written).toEqual([{ own: 1 }, undefined]);
  expect(context.rooms.accountData(0, "t")).toEqual({ own: 1, phone: 1 });
});

test("changes show until the homeserver has them or refuses", async () => {
  const { context } = slowHomeserver();
  const shown = (): Content | undefined => context.rooms.accountData(0, "t");
  const withName = (name: string) => (before: Content) => ({ ...before, [name]: 1 });
  const [refused, taken] = ["a", "b"].map((name) => showAccountData(context, "t", withName(name)));
  expect(shown()).toEqual({ a: 1, b: 1 });
  // Only b reaches the homeserver. The store then has { b: 1 } and a is still laid over it, so
  // ending b's display changes nothing and ending a's takes a away.
  await changeAccountData(context, "t", withName("b"));
  taken?.();
  expect(shown()).toEqual({ a: 1, b: 1 });
  refused?.();
  expect(shown()).toEqual({ b: 1 });
});

test.each(["Network", "Server", "NotOffered", "Forbidden"] as const)(
  "nothing is written over what can't be read (%s)",
  async (kind) => {
    const { context, kept } = slowHomeserver({ kind, message: "no" });
    // The change would give empty content. If such a refusal passed for "nothing there", that
    // would be written over content which merely couldn't be read.
    await expect(changeState(context, "!r", "t", "", () => ({}))).rejects.toMatchObject({ kind });
    expect(kept()).toBeUndefined();
  },
);

test("an answer that comes after the sync leaves a newer event alone", async () => {
  const { context } = slowHomeserver();
  // The room needs a number first: `takeOwnState` leaves unknown rooms alone, and the case would
  // then pass for the wrong reason.
  const room = context.rooms.ensure("!r");
  const told = (event_id: string, name: string): void => {
    const event = { event_id, type: "t", state_key: "", sender: "@ada:x", origin_server_ts: 1, content: { name } };
    context.events.appendLive(room, [{ event }], undefined);
    context.rooms.setState(room, event);
  };
  // The write will be answered with $1. Before that, $1 and Ada's newer $2 are told, so the late
  // answer finds its own event in the store and must not set it again.
  const writing = writeState(context, "!r", "t", "", { name: "Kim's" });
  told("$1", "Kim's");
  told("$2", "Ada's");
  await writing;
  expect(context.rooms.stateContent(room, "t")).toEqual({ name: "Ada's" });
});
