/*
 * Runs the app against a homeserver to see which encryption keys it uses after its data folder was
 * set back, and after a plain restart. Messages go out in an encrypted room, and `placesIn` then
 * tells where each stands among the keys, with the session as the first word. A place that occurs
 * twice would mean a key used twice.
 */
import { cpSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, inject, test } from "vitest";
import { type CoreFolder, coreFolder } from "../../testing/core-run.ts";
import { newAccount } from "../../testing/homeserver.ts";
import { placesIn } from "../../testing/killed-writers.ts";
import { followRoom } from "../../testing/open-messages.ts";
import { until } from "../../testing/plain-session.ts";
import type { CoreApp, CoreSession, SessionState } from "../interface.ts";

const folders: CoreFolder[] = [];
afterEach(async () => {
  await Promise.all(folders.splice(0).map((folder) => folder.remove()));
});

function newFolder(): CoreFolder {
  const folder = coreFolder();
  folders.push(folder);
  return folder;
}

test("an old copy of the data folder, put back, is found out, uses no key again, and goes on as a new device", async () => {
  const [ada, bo] = await Promise.all([
    newAccount(inject("homeserver"), "ada"),
    newAccount(inject("homeserver"), "bo"),
  ]);
  const roomId = await ada.createRoom({ encrypted: true, invite: [bo] });
  await bo.join(roomId);
  const theirs = await (await newFolder().open()).loginWithPassword(bo.homeserver, bo.userName, bo.password);
  const chat = await followRoom(theirs, roomId);

  const folder = newFolder();
  // One life of the app: it opens, sends the texts one by one and closes. Each text has to appear
  // in bo's timeline before the next goes out, so each was also decrypted there.
  const run = async (open: (app: CoreApp) => Promise<CoreSession | undefined>, ...texts: string[]): Promise<void> => {
    const app = await folder.open();
    const session = (await open(app)) as CoreSession;
    const { timeline } = await followRoom(session, roomId);
    for (const text of texts) {
      await timeline.composer().send(text);
      await chat.reach((rows) => rows.some(({ body }) => body === text));
    }
    await session.close();
    await app.close();
  };
  const [account, copy] = [join(folder.path, "account"), join(folder.path, "copy")];
  await run((app) => app.loginWithPassword(ada.homeserver, ada.userName, ada.password), "one");
  // The copy is taken while the app is closed, after "one". The next run sends "two" and "three"
  // from the real folder, so the copy knows nothing of the keys that these used.
  cpSync(account, copy, { recursive: true });
  await run((app) => app.restore(), "two", "three");
  rmSync(account, { recursive: true });
  cpSync(copy, account, { recursive: true });

  const statesAfterwards: SessionState[] = [];
  await run(async (app) => {
    const old = await app.restore();
    const states: SessionState[] = [];
    old?.followState((state) => states.push(state));
    // Only the first state counts here, so the loss has to be reported before anything else.
    await until(
      () => states,
      ([state]) => state?.kind === "KeysLost",
    );
    await old?.close();
    const resumed = await app.resumeWithPassword(ada.password);
    resumed.followState((state) => statesAfterwards.push(state));
    return resumed;
  }, "four");
  expect(statesAfterwards, "the messages of the earlier device lack no key of this one's").toEqual([]);
  expect(chat.texts()).toEqual(["one", "two", "three", "four"]);
  // Four messages need four places. Had "four" gone out with the key of "two", the set would hold
  // three.
  expect(new Set(await placesIn(ada, roomId)).size).toBe(4);
});

test("each run begins with keys of its own, since an old copy is found out only by what it sent", async () => {
  const ada = await newAccount(inject("homeserver"), "ada");
  const roomId = await ada.createRoom({ encrypted: true });
  const folder = newFolder();
  for (const text of ["one", "two"]) {
    const app = await folder.open();
    const session = (await app.restore()) ?? (await app.loginWithPassword(ada.homeserver, ada.userName, ada.password));
    const chat = await followRoom(session, roomId);
    await chat.timeline.composer().send(text);
    // Waits until the row is no local echo any more, so that the homeserver has the message before
    // the app closes.
    await chat.reach((rows) => rows.some(({ body, isLocalEcho }) => body === text && !isLocalEcho));
    await app.close();
  }
  const sessions = (await placesIn(ada, roomId)).map((index) => index.split(" ")[0]);
  expect(new Set(sessions).size).toBe(2);
});
