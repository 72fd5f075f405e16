/*
 * Fills a page's stores with a room, its thread and its members over a paired core, closes them,
 * and checks from the host's side that nothing is followed afterwards.
 */
import { expect, test, vi } from "vitest";
import { pairedCore } from "../../testing/paired-core.ts";
import { PageStores } from "./page-stores.ts";

const pair = pairedCore();

test("the stores of a page that goes follow nothing any more, and leave the thread before its room", async () => {
  const { core, host } = pair;
  await pair.signIn("@ada:home");
  const stores = new PageStores(core);
  stores.timeline.open({ roomId: "!a" });
  stores.threadTimeline.open({ roomId: "!a", threadRootId: "$t" });
  stores.memberList.open("!a");
  await host.followed("members");
  const followed = host.follows("timeline");
  const received = vi.spyOn(host, "receive");
  stores.close();
  await vi.waitFor(() => expect(host.follows("account")).toEqual([]));
  expect([host.follows("timeline"), host.follows("members")]).toEqual([[], []]);
  // The ids of the cancelled follows, in the order in which the host received them.
  const cancelled = received.mock.calls.flatMap(([message]) => (message.type === "cancel" ? [message.id] : []));
  expect(followed).toHaveLength(2);
  // The thread was opened after the room, so its follow has the larger id and has to be cancelled
  // first. With fewer than two cancels the infinite fallback makes this fail.
  expect(cancelled[0]).toBeGreaterThan(cancelled[1] ?? Number.POSITIVE_INFINITY);
});
