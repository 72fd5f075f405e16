import { setTimeout as sleep } from "node:timers/promises";
import { expect, test } from "vitest";
import type { OwnStatus } from "../../shared/core-port/people.ts";
import type { Content } from "../matrix-event.ts";
import type { Homeserver } from "../session/homeserver.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Database } from "../storage/database.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { ChangeFeed } from "../sync/changes.ts";
import { takeOwnAccountData } from "../sync/own-step.ts";
import { Turns } from "../sync/turns.ts";
import { keepOwnStatus } from "./own-status.ts";

const TYPE = "io.talvero.status";
const SEA = { emoji: "🏖️", text: "at the sea" };
const HOME = { emoji: "", text: "home" };
const SAYS_HOME = { profile: HOME, presence: ["online", "home"], data: { status: HOME } };

/** The reader's status on a homeserver where each writing is under way for longer than the next one. */
function ownStatus(kept: Content = {}) {
  const database = new Database(":memory:", SESSION_TABLES);
  const stores = { database, rooms: new RoomStore(database), changes: new ChangeFeed() };
  const told = { profile: kept.status, presence: [] as readonly unknown[], data: kept };
  const line = { isCut: false };
  let way = 60;
  const write = async (change: Partial<typeof told>): Promise<Content> => {
    way = Math.max(1, way - 15);
    await sleep(way);
    if (line.isCut) throw new Error("no connection");
    Object.assign(told, change);
    return {};
  };
  const homeserver: Partial<Homeserver> = {
    setProfileField: (_, profile) => write({ profile }),
    deleteProfileField: () => write({ profile: undefined }),
    setPresence: (...presence) => write({ presence }),
    accountData: async () => told.data,
    setAccountData: (_, data) => write({ data: data as Content }),
  };
  takeOwnAccountData(stores, TYPE, kept);
  const context: Partial<SessionContext> = {
    ...stores,
    homeserver: homeserver as Homeserver,
    turns: new Turns(),
    closing: new AbortController().signal,
    setSyncPresence: () => undefined,
  };
  const features = { presence: true, profileFields: true, canChangeName: true, canChangeAvatar: true };
  const own = keepOwnStatus(context as SessionContext, () => features);
  own.featuresCame();
  const shown: OwnStatus[] = [];
  own.status.follow((status) => shown.push(status));
  return { own, told, line, shown };
}

/** The reader's status "at the sea" right after its time, in a process that was too busy for any timer. */
function overdueStatus() {
  const end = Date.now() + 20;
  const status = ownStatus({ status: SEA, clears_at: end });
  while (Date.now() < end);
  return status;
}

test("a custom status clears for others too when something else notices first that its time is over", async () => {
  const { own, told, shown } = overdueStatus();
  own.setIdle(false);
  expect(shown.at(-1)?.customStatus).toBeUndefined();
  await expect.poll(() => told).toEqual({ profile: undefined, presence: ["online", ""], data: {} });
});

test("a custom status whose time is over takes no newer one along", async () => {
  const here = overdueStatus();
  await here.own.setCustomStatus(HOME);
  await sleep(200);
  expect(here.told).toEqual(SAYS_HOME);

  const elsewhere = overdueStatus();
  // The sync has yet to tell of it.
  Object.assign(elsewhere.told, SAYS_HOME);
  await sleep(200);
  expect(elsewhere.told).toEqual(SAYS_HOME);
});

test("of two statuses that are set at once the later one stays", async () => {
  const custom = ownStatus();
  await Promise.all([custom.own.setCustomStatus(SEA), custom.own.setCustomStatus(HOME)]);
  expect(custom.told).toEqual(SAYS_HOME);

  const { own, told, shown } = ownStatus();
  await Promise.all([own.setCustomStatus(HOME), own.setStatus("Idle"), own.setStatus("Invisible")]);
  await expect.poll(() => told.presence).toEqual(["offline", "home"]);
  expect(told).toMatchObject({ profile: HOME, data: { choice: "Invisible", status: HOME } });
  const choices = shown.map(({ choice }) => choice);
  expect(choices.filter((choice, index) => choice !== choices[index - 1])).toEqual(["Online", "Idle", "Invisible"]);
});

test("a choice that the reader's other devices could not be told stays in force here", async () => {
  const { own, line, shown } = ownStatus();
  line.isCut = true;
  await expect(own.setStatus("Invisible")).rejects.toThrow("no connection");
  line.isCut = false;
  await own.setCustomStatus(HOME);
  expect(shown.at(-1)).toMatchObject({ choice: "Invisible", customStatus: HOME });
});
