import { expect, test } from "vitest";
import type { PersonPresence } from "../../shared/core-port/people.ts";
import type { Content } from "../matrix-event.ts";
import type { RoomBook } from "../rooms/room-book.ts";
import type { Homeserver } from "../session/homeserver.ts";
import type { SessionContext } from "../session/session-context.ts";
import { ChangeFeed, changesOf } from "../sync/changes.ts";
import { watchPresence } from "./presence.ts";

test("an answer about somebody takes back nothing that the homeserver has told since it was asked", async () => {
  const asked = new Map<string, (answer: Content) => void>();
  const homeserver: Partial<Homeserver> = {
    presence: (person) => new Promise((answer) => asked.set(person, answer)),
  };
  const changes = new ChangeFeed();
  const context: Partial<SessionContext> = {
    userId: "@kim:x",
    homeserver: homeserver as Homeserver,
    changes,
    synced: Promise.resolve(),
    closing: new AbortController().signal,
  };
  const noRooms: Partial<RoomBook> = { entries: new Map(), follow: () => () => undefined };
  const features = { presence: true, profileFields: false, canChangeName: true, canChangeAvatar: true };
  const watch = watchPresence(context as SessionContext, noRooms as RoomBook, () => features);
  const heard = new Map<string, PersonPresence>();
  watch.followPresence((presence) => heard.set(presence.userId, presence));
  watch.watchPresence("MemberList", ["@ada:x", "@ben:x"]);
  await expect.poll(() => asked.size).toBe(2);

  const news = { type: "m.presence", sender: "@ada:x", content: { presence: "unavailable" } };
  changes.publish({ ...changesOf(), presence: [news] });
  for (const answer of asked.values()) answer({ presence: "online", status_msg: "at the sea" });
  await expect.poll(() => heard.size).toBe(2);
  expect([...heard.values()]).toEqual([
    { userId: "@ada:x", state: "Idle" },
    { userId: "@ben:x", state: "Online", customStatus: { emoji: "", text: "at the sea" } },
  ]);
  watch.close();
});
