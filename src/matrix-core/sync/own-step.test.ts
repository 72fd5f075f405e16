import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import type { Content } from "../matrix-event.ts";
import { Vault } from "../secrets/vault.ts";
import { ChangeFeed } from "../session/changes.ts";
import type { Homeserver } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { Turns } from "../session/turns.ts";
import { Database } from "../storage/database.ts";
import { EventStore } from "../storage/event-store.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { changeAccountData, changeState, showMeanwhile, writeState } from "./own-step.ts";

/** A homeserver that takes its time for every answer and may refuse to read. */
function slowHomeserver(refusal?: ConstructorParameters<typeof HomeserverError>[0]) {
  let kept: Content | undefined;
  const read = async (): Promise<Content> => {
    await sleep(5);
    if (refusal) throw new HomeserverError(refusal);
    if (!kept) throw new HomeserverError({ kind: "NotFound", message: "nothing was written" });
    return kept;
  };
  const write = async (content: Content): Promise<{ event_id: string }> => {
    await sleep(5);
    kept = content;
    return { event_id: "$1" };
  };
  const homeserver: Partial<Homeserver> = {
    stateContent: read,
    accountData: read,
    putState: (_, __, ___, content) => write(content as Content),
    setAccountData: (_, content) => write(content as Content),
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
  };
  return { context, kept: () => kept };
}

test("changes of one event at once are all kept, and what was never written is empty", async () => {
  const names = ["a", "b", "c"];
  const state = slowHomeserver();
  await Promise.all(
    names.map((name) => changeState(state.context, "!r", "t", "", (before) => ({ ...before, [name]: 1 }))),
  );
  expect(state.kept()).toEqual({ a: 1, b: 1, c: 1 });
  const data = slowHomeserver();
  const failing = changeAccountData(data.context, "t", () => {
    throw new Error("no such thing");
  });
  const kept = names.map((name) => changeAccountData(data.context, "t", (before) => ({ ...before, [name]: 1 })));
  await expect(failing).rejects.toThrow("no such thing");
  await Promise.all(kept);
  expect(data.context.rooms.accountData(0, "t")).toEqual({ a: 1, b: 1, c: 1 });
});

test("changes show while they are written, each until it is taken or refused", async () => {
  const { context } = slowHomeserver();
  const shown = (): Content | undefined => context.rooms.accountData(0, "t");
  const refusal = Promise.withResolvers<void>();
  const withName = (name: string) => (before: Content) => ({ ...before, [name]: 1 });
  const refused = showMeanwhile(context, "t", withName("a"), () => refusal.promise);
  const taken = showMeanwhile(context, "t", withName("b"), () => changeAccountData(context, "t", withName("b")));
  expect(shown()).toEqual({ a: 1, b: 1 });
  await taken;
  expect(shown()).toEqual({ a: 1, b: 1 });
  refusal.reject(new Error("no"));
  await expect(refused).rejects.toThrow("no");
  expect(shown()).toEqual({ b: 1 });
});

test.each(["Network", "Server", "NotOffered", "Forbidden"] as const)(
  "nothing is written over what can't be read (%s)",
  async (kind) => {
    const { context, kept } = slowHomeserver({ kind, message: "no" });
    await expect(changeState(context, "!r", "t", "", () => ({}))).rejects.toMatchObject({ kind });
    expect(kept()).toBeUndefined();
  },
);

test("an answer that comes after the sync leaves a newer event alone", async () => {
  const { context } = slowHomeserver();
  const room = context.rooms.ensure("!r");
  const told = (event_id: string, name: string): void => {
    const event = { event_id, type: "t", state_key: "", sender: "@ada:x", origin_server_ts: 1, content: { name } };
    context.events.appendLive(room, [{ event }], undefined);
    context.rooms.setState(room, event);
  };
  const writing = writeState(context, "!r", "t", "", { name: "Kim's" });
  told("$1", "Kim's");
  told("$2", "Ada's");
  await writing;
  expect(context.rooms.stateContent(room, "t")).toEqual({ name: "Ada's" });
});
