/*
 * Logs an account in, closes the app, overwrites the rear part of one of its database files, and
 * checks that a new start on the same folder still restores that account.
 */
import { readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { expect, onTestFinished, test } from "vitest";
import { coreFolder } from "../testing/core-run.ts";
import { openFakeHomeserver } from "../testing/fake-homeserver.ts";

test.each([
  ["app.db", 1],
  ["account/store.db", 24],
  ["account/own.db", 1],
])("the core opens with its account where %s is damaged from page %i on", async (name, page) => {
  const homeserver = await openFakeHomeserver(({ path, query }) => {
    if (path !== "/sync") return undefined;
    // Only the first sync is answered. A later one carries since and hangs, so the homeserver has
    // nothing more to tell.
    return query.has("since") ? new Promise<never>(() => undefined) : { next_batch: "1" };
  });
  const folder = coreFolder();
  onTestFinished(async () => {
    await folder.remove();
    await homeserver.close();
  });
  const app = await folder.open();
  await app.loginWithPassword(homeserver.address, "kim", "password");
  await app.close();

  const file = join(folder.path, name);
  // The file keeps its length: page 1 leaves the first 4096 bytes as they were, page 24 the first
  // 98304.
  writeFileSync(file, readFileSync(file).fill("x", page * 4096));
  const again = await folder.open();
  expect((await again.restore())?.userId()).toBe("@kim:test");
  // What was begun on the damaged file must not go on without it.
  await sleep(100);
});
