/*
 * Drives sign-in, restore and the app's end against HTTP servers in the test's own process. The
 * fake homeserver hands each request to the test's handler and answers by itself where that
 * returns undefined. All but one of the tests go through an app opened on a core folder, where
 * restore() tells what was really stored.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { coreFolder, failureKind } from "../../testing/core-run.ts";
import { openFakeHomeserver } from "../../testing/fake-homeserver.ts";
import type { AppServices } from "../app/app-services.ts";
import type { SecretStore } from "../secrets/secret-store.ts";
import { openAccounts } from "./accounts.ts";

test("a homeserver that never answers does not hold up the app's end", async () => {
  const asked = Promise.withResolvers<void>();
  // The request is taken in and never answered. Its arrival lets the test go on, so endCalls()
  // meets a call that is truly under way.
  const server = createServer(() => asked.resolve());
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const folder = coreFolder();
  const app = await folder.open();
  const asking = app.signInWay(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
  await asked.promise;
  app.endCalls();
  await expect(asking).rejects.toThrow("the app ends");
  await folder.remove();
  // The unanswered request may still hold its connection, which close() alone would leave open.
  server.closeAllConnections();
  server.close();
});

test("says that a sign-in waits for the password store, and then for the homeserver", async () => {
  const server = await openFakeHomeserver(() => undefined);
  onTestFinished(server.close);
  const unlocked = Promise.withResolvers<void>();
  const secrets = { check: () => unlocked.promise } as SecretStore;
  const { operations } = openAccounts("/nowhere", secrets, {} as AppServices);
  const steps: string[] = [];
  const asking = operations.signInWay(server.address, (step) => steps.push(step));
  // The first step is told only once check() has been pending for 700 ms, hence the poll. A store
  // that opens sooner would leave the list empty.
  await expect.poll(() => steps).toEqual(["KeyStore"]);
  unlocked.resolve();
  expect(await asking).toBe("Password");
  expect(steps).toEqual(["KeyStore", "AskingServer"]);
});

test("tells a homeserver that is too old from one that fails", async () => {
  const server = await openFakeHomeserver(({ path }) => {
    if (path === "/versions") return { versions: ["r0.6.1"] };
    return { status: 404, body: { errcode: "M_UNRECOGNIZED", error: "Unrecognized request" } };
  });
  onTestFinished(server.close);
  const folder = coreFolder();
  onTestFinished(folder.remove);
  expect(await failureKind((await folder.open()).signInWay(server.address))).toBe("NotOffered");
});

/**
 * A complete answer. The cases below drop it or spoil one field: an id without its server part, no
 * device, a token that is a number.
 */
const RIGHT = { user_id: "@kim:test", device_id: "DEVICE", access_token: "token" };

test.each([
  ["nobody", {}],
  ["somebody without a server", { ...RIGHT, user_id: "kim" }],
  ["no device", { ...RIGHT, device_id: undefined }],
  ["no token", { ...RIGHT, access_token: 5 }],
])("a sign-in whose answer names %s leaves no account that could never be opened", async (_, answer) => {
  const server = await openFakeHomeserver(({ path, method }) =>
    method === "POST" && path === "/login" ? answer : undefined,
  );
  onTestFinished(server.close);
  const folder = coreFolder();
  onTestFinished(folder.remove);
  const app = await folder.open();
  expect(await failureKind(app.loginWithPassword(server.address, "kim", "secret"))).toBe("Server");
  expect(await app.restore()).toBeUndefined();
});

test("whoever signs in again while the ended session still closes keeps the new one", async () => {
  let isOver = false;
  const server = await openFakeHomeserver(({ path, method }) => {
    if (method === "POST" && path === "/login") return RIGHT;
    return isOver ? { status: 401, body: { errcode: "M_UNKNOWN_TOKEN", error: "over" } } : undefined;
  });
  onTestFinished(server.close);
  const folder = coreFolder();
  onTestFinished(folder.remove);
  const app = await folder.open();
  const before = await app.loginWithPassword(server.address, "kim", "secret");
  const ended = new Promise<void>((resolve) => {
    before.followState(() => resolve());
  });
  isOver = true;
  await ended;
  // Set back before the new session asks anything, or its requests would be refused as well.
  isOver = false;
  // Not awaited yet, so that the new sign-in starts while the old session may still hold the
  // files. beginNew() waits for them: the old record is retired as its session closes, and here
  // both have the same user and device.
  const closing = before.close();
  const session = await app.loginWithPassword(server.address, "kim", "secret");
  await closing;
  await session.close();
  expect((await app.restore())?.userId()).toBe(RIGHT.user_id);
});
