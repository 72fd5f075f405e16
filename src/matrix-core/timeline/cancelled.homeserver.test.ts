/*
 * Checks against a homeserver that cancelling a message also deletes the copy that had arrived
 * without the client knowing. A proxy loses the answer to the send, a first run cancels and
 * closes, and a second run on the same folder must finish the deletion.
 */
import { expect, inject, onTestFinished, test, vi } from "vitest";
import { newAccount } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { openMessages } from "../../testing/open-messages.ts";

test("a message that is cancelled while it waits is deleted where the homeserver had taken it all the same", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const kim = await newAccount(proxy.address, "kim");
  const room = await kim.createRoom({ name: "club" });
  const reader = openMessages(kim);
  await reader.sync();
  const club = await reader.follow(room);
  // With the answer lost and syncs held back, neither can tell the first run that its message
  // arrived.
  proxy.intercept((_, path) => (path.includes("/send/") ? "Lost" : path.endsWith("/sync") ? "Held" : undefined));
  proxy.disconnect();
  proxy.connect();
  await club.timeline.composer().send("not for you");
  await club.reach((rows) => rows.at(-1)?.sendFailure?.kind === "NoAnswer");
  await club.timeline.composer().cancel(club.find("not for you").itemId);
  expect(club.texts()).toEqual([]);
  // The next run goes on with it.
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
  // Redaction empties the content but keeps the type, so one `{}` proves arrival and deletion;
  // `[]` would mean that nothing had arrived.
  await vi.waitFor(async () => expect(await messages()).toEqual([{}]), 20_000);
});
