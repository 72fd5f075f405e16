/*
 * Drives `keepOwnStatus` over in-memory databases and a stubbed homeserver that notes what it was
 * told as profile field, presence and account data. `ownStatus` builds both and starts a keeper. A
 * test speaks through `own`, reads from `shown` what the reader sees and from `told` what the
 * homeserver has, and may answer through `line.refusal` instead. `shown` can be read at once,
 * while `told` has to be polled because writes take time. `stop` and `restart` play a quit and a
 * new start over the same databases.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import type { OwnStatus, StatusRefusal } from "../../shared/core-port/people.ts";
import { answering } from "../../testing/answering.ts";
import type { Content } from "../matrix-event.ts";
import { ChangeFeed } from "../session/changes.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import { Network } from "../session/network.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Turns } from "../session/turns.ts";
import { Database } from "../storage/database.ts";
import { OWN_TABLES } from "../storage/own-tables.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { takeOwnAccountData } from "../sync/own-step.ts";
import { keepOwnStatus } from "./own-status.ts";

const TYPE = "io.talvero.status";
const SEA = { emoji: "🏖️", text: "at the sea" };
const HOME = { emoji: "", text: "home" };
const SEA_LINE = "🏖️ at the sea";
/**
 * All three places agree here. The empty emoji leaves no blank before the text of the presence
 * line, unlike in `SEA_LINE`.
 */
const SAYS_HOME = { profile: HOME, presence: ["online", "home"], data: { status: HOME } };

interface Told {
  profile: unknown;
  /**
   * The arguments of the last `setPresence`: the state, then the line of text.
   */
  presence: readonly unknown[];
  data: Content;
}

/**
 * The reader's status on a homeserver where each writing is under way for longer than the next one. `line.refusal` is what
 * it answers to some of them instead. `restart` goes on with the same files.
 */
function ownStatus(kept: Content = {}) {
  // Both databases are made outside `start`, so a second keeper finds what the first one left in
  // them.
  const database = new Database(":memory:", SESSION_TABLES);
  const own = new Database(":memory:", OWN_TABLES);
  const told: Told = { profile: kept.status, presence: [], data: kept };
  const line: { refusal?: (change: keyof Told) => HomeserverError | undefined } = {};
  // The writes take 45, 30 and 15 ms, and 1 ms from the fourth on. Of two that were sent side by
  // side the earlier would land last, and the wrong one would stay.
  let way = 60;
  const write = async (change: Partial<Told>): Promise<Content> => {
    way = Math.max(1, way - 15);
    await sleep(way);
    // Looked up after the wait, so a test can set or drop the refusal while a write is under way.
    // The one key of `change` is there even where its value is undefined, as for a deleted profile
    // field.
    const refusal = line.refusal?.(Object.keys(change)[0] as keyof Told);
    if (refusal) throw refusal;
    Object.assign(told, change);
    return {};
  };
  const homeserver = answering({
    setProfileField: (_, profile) => write({ profile }),
    deleteProfileField: () => write({ profile: undefined }),
    setPresence: (...presence) => write({ presence }),
    accountData: async () => told.data,
    setAccountData: async (_, make) => write({ data: (await make()) as Content }),
  });
  // Stored before the first keeper starts, so that its very first look finds the kept status.
  takeOwnAccountData({ database, rooms: new RoomStore(database), changes: new ChangeFeed() }, TYPE, kept);

  const start = () => {
    // Each start gets its own abort signal, change feed, turns and room store. Between two keepers
    // only the databases and the homeserver are shared.
    const closing = new AbortController();
    const context: Partial<SessionContext> = {
      database,
      own,
      rooms: new RoomStore(database),
      changes: new ChangeFeed(),
      homeserver,
      network: new Network(),
      turns: new Turns(),
      closing: closing.signal,
      // No sync runs here, so `told.presence` comes from `setPresence` alone.
      setSyncPresence: () => undefined,
    };
    const features = { presence: true, profileFields: true, canChangeName: true, canChangeAvatar: true };
    const keeper = keepOwnStatus(context as SessionContext, () => features);
    // A status whose time is over is cleared only after this call, which in these tests takes the
    // place of the first sync.
    keeper.featuresCame();
    const shown: OwnStatus[] = [];
    keeper.status.follow((status) => shown.push(status));
    const stop = (): void => {
      closing.abort();
      keeper.close();
    };
    return { own: keeper, shown, stop };
  };
  return { ...start(), restart: start, told, line };
}

/** The reader's status "at the sea" right after its time, in a process that was too busy for any timer. */
function overdueStatus() {
  const end = Date.now() + 20;
  const status = ownStatus({ status: SEA, clears_at: end, set_at: 1 });
  // The loop never yields, so the timer for `end` is overdue but can't run before the caller's
  // next synchronous lines.
  while (Date.now() < end);
  return status;
}

test("a custom status clears for others too when something else notices first that its time is over", async () => {
  const { own, told, shown, line } = overdueStatus();
  // Once, the homeserver is too busy.
  line.refusal = () => {
    delete line.refusal;
    return new HomeserverError({ kind: "Server", message: "database is locked" });
  };
  // The reader was not idle before either: the call matters only because it makes the keeper look
  // at the status again.
  own.setIdle(false);
  expect(shown.at(-1)?.customStatus).toBeUndefined();
  // A failing homeserver is not a refusal, so the clearing has to be tried again and not undone.
  await expect.poll(() => told).toMatchObject({ profile: undefined, presence: ["online", ""] });
  expect(told.data.status).toBeUndefined();
});

test("a custom status whose time is over takes no newer one along", async () => {
  const here = overdueStatus();
  here.own.setCustomStatus(HOME);
  await expect.poll(() => here.told).toMatchObject(SAYS_HOME);
  // Leaves time for a late clearing to land; the poll alone would be content before it came.
  await sleep(200);
  expect(here.told).toMatchObject(SAYS_HOME);

  const elsewhere = overdueStatus();
  // The sync has yet to tell of it.
  const data = { status: HOME, set_at: Date.now() + 1 };
  Object.assign(elsewhere.told, { ...SAYS_HOME, data });
  elsewhere.own.setIdle(false);
  await sleep(200);
  expect(elsewhere.told).toEqual({ ...SAYS_HOME, data });
});

test("of two statuses that are set at once the later one stays", async () => {
  const custom = ownStatus();
  custom.own.setCustomStatus(SEA);
  custom.own.setCustomStatus(HOME);
  await expect.poll(() => custom.told).toMatchObject(SAYS_HOME);

  const { own, told, shown } = ownStatus();
  own.setCustomStatus(HOME);
  own.setStatus("Idle");
  own.setStatus("Invisible");
  // The first entry is told on following, the second comes from the custom status, which leaves
  // the choice as it was. Nothing is awaited in between, so no answer can have played a part.
  expect(shown.map(({ choice }) => choice)).toEqual(["Online", "Online", "Idle", "Invisible"]);
  await expect.poll(() => told.presence).toEqual(["offline", "home"]);
  await expect.poll(() => told).toMatchObject({ profile: HOME, data: { choice: "Invisible", status: HOME } });
});

test("whoever quits right after a word lets others hear of it first", async () => {
  const { own, told } = ownStatus();
  await sleep(0);
  own.setCustomStatus(SEA);
  own.setCustomStatus(HOME);
  await sleep(0);
  // Nothing is polled after this, so all three places must have been told by the time it resolves.
  await own.settled(15_000);
  expect(told).toMatchObject(SAYS_HOME);
});

test("a status counts at once, and others hear of it once they can, at the next start if need be", async () => {
  const { own, told, line, shown, stop, restart } = ownStatus({ status: SEA });
  let isAsked = false;
  // The 400 ms leave room to say something else before the next try.
  const limit = new HomeserverError({ kind: "RateLimited", message: "too many requests", retryAfterMs: 400 });
  line.refusal = (change) => {
    if (change !== "presence") return undefined;
    isAsked = true;
    return limit;
  };
  own.setCustomStatus(HOME);
  own.setStatus("Idle");
  expect(shown.at(-1)).toMatchObject({ choice: "Idle", customStatus: HOME });
  // Waits until a request has met the limit; otherwise the next word might go out before there was
  // any waiting.
  await expect.poll(() => isAsked).toBe(true);
  // What is said while one waits goes out in its place.
  own.setCustomStatus();
  expect(shown.at(-1)?.customStatus).toBeUndefined();
  delete line.refusal;
  // Idle with an empty line: "home" was in force when the wait began, and it must not be what is
  // sent at its end.
  await expect.poll(() => told.presence).toEqual(["unavailable", ""]);

  line.refusal = () => new HomeserverError({ kind: "Network", message: "no connection" });
  own.setCustomStatus(SEA);
  await sleep(50);
  // `SEA` is on the disk but has not reached the homeserver. The next keeper must show it at once
  // and then deliver it.
  stop();
  delete line.refusal;
  const next = restart();
  expect(next.shown.at(-1)).toMatchObject({ choice: "Idle", customStatus: SEA });
  await expect
    .poll(() => told)
    .toMatchObject({ profile: SEA, presence: ["unavailable", SEA_LINE], data: { status: SEA } });

  line.refusal = () => new HomeserverError({ kind: "Network", message: "no connection" });
  // Said and stopped without a pause, so the clearing is left over for the next start.
  next.own.setCustomStatus();
  next.stop();
  delete line.refusal;
  // Meanwhile the reader said something else on another device.
  told.data = { ...told.data, status: HOME, set_at: Date.now() + 1 };
  restart();
  await expect.poll(() => told).toMatchObject({ profile: HOME, presence: ["unavailable", "home"] });
});

test.each(["data", "profile", "presence"] as const)(
  "a status whose %s the homeserver refuses is undone everywhere, and its reader hears of it once",
  async (refused) => {
    const { own, told, line, shown, stop, restart } = ownStatus({ status: SEA });
    // A copy from before the new word: `Object.assign` changes `told` itself and leaves this one
    // alone.
    const before = { ...told, presence: ["online", SEA_LINE] };
    told.presence = before.presence;
    // Only one of the three places refuses. The others may have taken `HOME` by then and must be
    // given the old status again.
    line.refusal = (change) =>
      change === refused ? new HomeserverError({ kind: "Forbidden", message: "not allowed" }) : undefined;
    own.setCustomStatus(HOME);
    expect(shown.at(-1)?.customStatus).toEqual(HOME);
    await expect.poll(() => shown.at(-1)?.customStatus).toEqual(SEA);
    await expect.poll(() => told).toMatchObject(before);
    // Catches a write that lands after everything already looked right.
    await sleep(100);
    expect(told).toMatchObject(before);

    // Nobody listened so far.
    stop();
    const next = restart();
    const heard: StatusRefusal[] = [];
    next.own.followRefusals((refusal) => heard.push(refusal));
    next.own.followRefusals((refusal) => heard.push(refusal));
    // Two listeners follow but there is one entry, so the refusal outlived the restart and was
    // then used up. It is `Set` because the refused word carried a status; undoing it adds no
    // entry of its own.
    expect(heard).toEqual([{ change: "Set", reason: "not allowed" }]);
  },
);
