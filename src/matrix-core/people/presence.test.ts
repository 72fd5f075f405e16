/*
 * Tests how presence is asked for, told and kept, with a homeserver whose answers each test
 * decides and a room book without rooms. Without rooms there are no partners in conversations, so
 * a person is seen only through the names passed to watchPresence. News from the sync is played by
 * publishing a step on the change feed, and what listeners hear ends up in a map with the latest
 * presence of each person.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test, vi } from "vitest";
import type { PersonPresence } from "../../shared/core-port/people.ts";
import type { Content } from "../matrix-event.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import { ChangeFeed, changesOf } from "../session/changes.ts";
import type { Homeserver } from "../session/homeserver.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { watchPresence } from "./presence.ts";

function presenceAt(presence: Homeserver["presence"]) {
  const changes = new ChangeFeed();
  const context: Partial<SessionContext> = {
    userId: "@kim:x",
    homeserver: { background: { presence } } as Homeserver,
    changes,
    synced: Promise.resolve(),
    closing: new AbortController().signal,
  };
  const noRooms: Partial<RoomBook> = { entries: new Map(), follow: () => () => undefined };
  const features = { presence: true, profileFields: false, canChangeName: true, canChangeAvatar: true };
  const watch = watchPresence(context as SessionContext, noRooms as RoomBook, () => features);
  // Closing clears the interval that asks again and ends the subscriptions, so no round runs on
  // into the next test.
  onTestFinished(watch.close);
  const heard = new Map<string, PersonPresence>();
  watch.followPresence((presence) => heard.set(presence.userId, presence));
  const news = (sender: string, content: Content): void =>
    changes.publish({ ...changesOf(), presence: [{ type: "m.presence", sender, content }] });
  return { watch, heard, news };
}

test("an answer about somebody takes back nothing that the homeserver has told since it was asked", async () => {
  const asked = new Map<string, (answer: Content) => void>();
  const { watch, heard, news } = presenceAt((person) => new Promise((answer) => asked.set(person, answer)));
  watch.watchPresence("MemberList", ["@ada:x", "@ben:x"]);
  await expect.poll(() => asked.size).toBe(2);

  // This news replaces Ada's entry while her question is still open. The answer then finds another
  // entry than the one it started from and is dropped, which is why Ada ends up idle and without
  // the custom status.
  news("@ada:x", { presence: "unavailable" });
  for (const answer of asked.values()) answer({ presence: "online", status_msg: "at the sea" });
  await expect.poll(() => heard.size).toBe(2);
  expect([...heard.values()]).toEqual([
    { userId: "@ada:x", state: "Idle" },
    { userId: "@ben:x", state: "Online", customStatus: { emoji: "", text: "at the sea" } },
  ]);
});

test("whoever was shown once is shown truly also where no view names them, and one question without an answer is asked again", async () => {
  // Only the interval and the clock are faked. The pauses made with sleep still run in real time,
  // and the test relies on them.
  vi.useFakeTimers({ toFake: ["setInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  let isCut = true;
  const { watch, heard, news } = presenceAt(async () => {
    if (isCut) throw new HomeserverError({ kind: "Network", message: "no connection" });
    return { presence: "online", status_msg: "at the sea" };
  });
  watch.watchPresence("MemberList", ["@ada:x"]);
  // Leaves the first question time to fail before the connection comes back.
  await sleep(100);
  isCut = false;
  // One minute fires a round and is also more than the 30 seconds after which a failed question
  // may be repeated.
  vi.advanceTimersByTime(60_000);
  await expect.poll(() => heard.get("@ada:x")).toMatchObject({ state: "Online", customStatus: { text: "at the sea" } });

  // Now no view names anybody. Ada's news still gets through because listeners have heard of her
  // before; Ben was neither seen nor heard of, so his is kept back.
  watch.watchPresence("MemberList", []);
  news("@ada:x", { presence: "offline" });
  news("@ben:x", { presence: "online" });
  expect([...heard.values()]).toEqual([{ userId: "@ada:x", state: "Offline" }]);
});

test("whoever the homeserver tells nothing of is told as such", async () => {
  const { watch, heard } = presenceAt(async () => {
    throw new HomeserverError({ kind: "NotFound", message: "no presence" });
  });
  watch.watchPresence("MemberList", ["@ada:x"]);
  await expect.poll(() => heard.get("@ada:x")).toEqual({ userId: "@ada:x", state: "Unknown" });
});
