/*
 * Measures how late news arrive when a sync call gets lost. A fake homeserver answers the first
 * sync, leaves the second without an answer forever and answers the later ones, while a session
 * runs against it. The time from the lost call to the next news, less the length of the hole, is
 * the figure, taken once for a present and once for an absent reader.
 */
import { setTimeout as sleep } from "node:timers/promises";
import { openFakeHomeserver } from "../src/testing/fake-homeserver.ts";
import type { TestAccount } from "../src/testing/homeserver.ts";
import { plainSession } from "../src/testing/plain-session.ts";
import { atMost, type Figure } from "./figure.ts";

const HOLE_MS = 3000;
const NEWS = { presence: { events: [{ type: "m.presence", sender: "@ada:test", content: { presence: "online" } }] } };

/** For how many seconds news wait after a hole in the line, in which a call for them is lost. */
async function waitAfterHole(isAway: boolean): Promise<number> {
  let asked = 0;
  const { promise: hole, resolve: beginHole } = Promise.withResolvers<number>();
  const homeserver = await openFakeHomeserver(async ({ path, query }) => {
    if (path !== "/sync") return undefined;
    asked += 1;
    if (asked === 1) return { next_batch: "1", ...NEWS };
    if (asked === 2) {
      beginHole(performance.now());
      // Never settles: this call is the lost one, and only the session's own giving up leads to
      // another.
      return new Promise<never>(() => undefined);
    }
    // Whoever still asks from before the hole has news waiting and gets them at once. Later calls
    // are held for their whole timeout.
    await sleep(query.get("since") === "1" ? 0 : Number(query.get("timeout")));
    return { next_batch: "2", ...NEWS };
  });
  const account = { userId: "@kim:test", deviceId: "DEVICE", accessToken: "token", homeserver: homeserver.address };
  const session = plainSession(account as TestAccount);
  session.context.setSyncPresence("online", isAway);
  // The loop hears of that a moment later.
  await sleep(0);
  await session.sync();
  // Followed only after the first sync, whose news aren't the ones to be timed.
  const news = new Promise<number>((resolve) => {
    session.context.changes.follow(({ presence }) => presence.length > 0 && resolve(performance.now()));
  });
  // News 12 s after the lost call make 9 s of waiting, as the first 3 s are the hole itself.
  const waited = (await news) - (await hole) - HOLE_MS;
  await session.close();
  await homeserver.close();
  return waited / 1000;
}

/** The homeserver answers everything else meanwhile. */
export async function run(): Promise<Figure[]> {
  const [here, away] = await Promise.all([waitAfterHole(false), waitAfterHole(true)]);
  return [
    atMost(`news after ${HOLE_MS / 1000} s without a line`, here, 15, "s"),
    atMost("the same while the reader is away", away, 15, "s"),
  ];
}
