/*
 * Takes back a message in two ways that the running app cannot finish, and checks that the next
 * run on the same folder finishes them. Each case gets the proxy and the open room and leaves the
 * deletion undone; the shared body then closes the reader, lifts the interception and syncs a
 * second one.
 */
import { expect, inject, onTestFinished, test, vi } from "vitest";
import { newAccount } from "../../testing/homeserver.ts";
import { type HomeserverProxy, openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { type FollowedRows, openMessages } from "../../testing/open-messages.ts";

const isSync = (path: string): boolean => path.endsWith("/sync");
const LIMITED = { status: 429, body: { errcode: "M_LIMIT_EXCEEDED", retry_after_ms: 20_000 } };

test.each<[string, (proxy: HomeserverProxy, club: FollowedRows) => Promise<void>]>([
  [
    "cancelled while it waited, though the homeserver had taken it",
    async (proxy, club) => {
      // The message gets through and only its answer is lost. Sync is held as well, or the message
      // could come back by that way and no longer count as unanswered.
      proxy.intercept((_, path) => (path.includes("/send/") ? "Lost" : isSync(path) ? "Held" : undefined));
      proxy.disconnect();
      proxy.connect();
      await club.timeline.composer().send("not for you");
      await club.reach((rows) => rows.at(-1)?.sendFailure?.kind === "NoAnswer");
      await club.timeline.composer().cancel(club.find("not for you").itemId);
    },
  ],
  [
    "deleted while the homeserver asked to wait",
    async (proxy, club) => {
      await club.timeline.composer().send("not for you");
      await club.reach((rows) => rows.at(-1)?.isLocalEcho === false);
      proxy.intercept((_, path) => (path.includes("/redact/") ? LIMITED : undefined));
      // Not awaited, since the homeserver asks for 20 seconds; a rejection when the reader closes
      // is swallowed.
      club.timeline.deleteMessage(club.find("not for you").itemId).catch(() => undefined);
      await vi.waitFor(() => expect(proxy.requests.filter((one) => one.includes("/redact/"))).not.toEqual([]));
    },
  ],
])("the next run deletes a message that was %s", async (_, takeBack) => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const kim = await newAccount(proxy.address, "kim");
  const room = await kim.createRoom({ name: "club" });
  const reader = openMessages(kim);
  await reader.sync();
  const club = await reader.follow(room);
  await takeBack(proxy, club);
  expect(club.texts()).toEqual([]);
  await reader.close();
  proxy.intercept(undefined);
  const next = openMessages(kim, reader.context.folder);
  onTestFinished(next.close);
  await next.sync();
  const messages = async (): Promise<readonly object[]> => {
    const path = `/rooms/${encodeURIComponent(room)}/messages?dir=b&limit=9`;
    const { chunk } = await kim.call<{ chunk: { type: string; content: object }[] }>("GET", path);
    return chunk.filter(({ type }) => type === "m.room.message").map(({ content }) => content);
  };
  // A redacted message stays in the history with empty content. So `[{}]` proves that it was sent
  // once and deleted, where an unsent one would give `[]`.
  await vi.waitFor(async () => expect(await messages()).toEqual([{}]));
});
