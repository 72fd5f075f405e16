/*
 * Harms the files of a closed app's account folder and checks that the next start brings back the
 * message that was sent and sends the one that was not. Both tests begin with `leaveWords`, which
 * leaves one message on the homeserver and one only on the disk, and then damage a file, open the
 * folder again and read the room with `reachSent`. The app goes through a proxy that can cut the
 * network and keeps a list of requests, while `ada` calls the homeserver directly.
 */
import { readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { afterEach, beforeEach, expect, inject, test } from "vitest";
import { type CoreFolder, coreFolder } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
import { type HomeserverProxy, openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { followRoom } from "../../testing/open-messages.ts";
import { until } from "../../testing/plain-session.ts";
import type { CoreSession, SessionState } from "../interface.ts";

let ada: TestAccount;
let proxy: HomeserverProxy;
let folder: CoreFolder;

beforeEach(async () => {
  [ada, proxy] = await Promise.all([
    newAccount(inject("homeserver"), "ada"),
    openHomeserverProxy(inject("homeserver")),
  ]);
  folder = coreFolder();
});
afterEach(async () => {
  await folder.remove();
  await proxy.close();
});

const file = (name: string) => join(folder.path, "account", name);

/** Signs in, says something in an encrypted room, and writes something without a network before the app ends. */
async function leaveWords(): Promise<string> {
  const roomId = await ada.createRoom({ encrypted: true });
  const app = await folder.open();
  const session = await app.loginWithPassword(proxy.address, ada.userName, ada.password);
  const chat = await followRoom(session, roomId);
  await chat.timeline.composer().send("before");
  // Waits until the local echo has given way to the homeserver's own event, so that "before"
  // surely is there when the network goes.
  await chat.reach((rows) => rows.some(({ body, isLocalEcho }) => body === "before" && !isLocalEcho));
  proxy.disconnect();
  await chat.timeline.composer().send("not sent yet");
  await session.close();
  await app.close();
  // The network comes back only after the app is closed, so that the second message can't go out
  // before the next start.
  proxy.connect();
  return roomId;
}

const reachSent = async (session: CoreSession, roomId: string): Promise<readonly string[]> => {
  const chat = await followRoom(session, roomId);
  await chat.reach((rows) => rows.some(({ body, sendState }) => body === "not sent yet" && sendState === "Sent"));
  return chat.texts();
};

test.each([
  ["from its beginning on", 0],
  ["where only its use shows it", 8192],
])("a store that is damaged %s is filled again by itself, and unsent messages go out", async (_, start) => {
  const roomId = await leaveWords();
  const store = readFileSync(file("store.db"));
  // With 8192 the first 8192 bytes stay as they were, and only what follows is overwritten; with 0
  // nothing of the file is left.
  writeFileSync(file("store.db"), store.fill("x", start));
  const session = await (await folder.open()).restore();
  expect(await reachSent(session as CoreSession, roomId)).toEqual(["before", "not sent yet"]);
});

test.each([
  ["damaged", () => writeFileSync(file("crypto.db"), "x".repeat(100_000))],
  ["gone", () => rmSync(file("crypto.db"))],
])("whose keys are %s signs in again, keeps every word, and leaves no dead device behind", async (_, harm) => {
  const roomId = await leaveWords();
  harm();
  const app = await folder.open();
  const session = await app.restore();
  const states: SessionState[] = [];
  session?.followState((state) => states.push(state));
  // Looks at the first state told and at no later one, so `KeysLost` has to be what a follower
  // hears first.
  await until(
    () => states,
    ([state]) => state?.kind === "KeysLost",
  );
  await session?.close();
  const again = await app.resumeWithPassword(ada.password);
  expect(await reachSent(again, roomId)).toEqual(["before", "not sent yet"]);
  // The old device may sign out after the new session is already in use, so the devices are
  // counted only once that request was seen.
  await until(
    () => proxy.requests.some((request) => request.endsWith("/logout")),
    (hasLeft) => hasLeft,
  );
  const { devices } = await ada.call<{ devices: object[] }>("GET", "/devices");
  expect(devices).toHaveLength(2);
});
