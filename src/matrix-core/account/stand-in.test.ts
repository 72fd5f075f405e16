import { randomBytes } from "node:crypto";
import { expect, test } from "vitest";
import { Vault } from "../secrets/vault.ts";
import type { SessionContext } from "../session/session-context.ts";
import { Database } from "../storage/database.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { startStandIn } from "./stand-in.ts";

test("what stands in for the page is there at the next start only, and nowhere in the clear", async () => {
  const database = new Database(":memory:", SESSION_TABLES);
  // `vault` is declared below, which works because `start` runs only afterwards.
  const start = () => startStandIn({ database, vault } as unknown as SessionContext).operations;
  const vault = new Vault(randomBytes(32));
  await start().keepStandIn("<li>the key to the shed</li>");
  expect(JSON.stringify(database.all("SELECT * FROM meta"))).not.toContain("shed");
  const next = start();
  expect(await next.takeStandIn()).toBe("<li>the key to the shed</li>");
  expect(await next.takeStandIn()).toBeUndefined();
  // Starting `next` already cleared the row, so a third start finds nothing.
  expect(await start().takeStandIn()).toBeUndefined();
});
