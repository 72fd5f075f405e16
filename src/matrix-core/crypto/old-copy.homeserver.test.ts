import { cpSync, rmSync } from "node:fs";
import { join } from "node:path";
import { afterEach, expect, inject, test } from "vitest";
import { type CoreFolder, coreFolder } from "../../testing/core-run.ts";
import { newAccount, type TestAccount } from "../../testing/homeserver.ts";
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

/** The key index that a message was encrypted with, and whose key it was. */
function keyIndexOf({ content }: { content: { session_id: string; ciphertext: string } }): string {
  // A version, then the index as a number of seven bits a byte, behind its tag.
  const bytes = Buffer.from(content.ciphertext, "base64").subarray(2);
  const end = bytes.findIndex((byte) => byte < 128);
  const index = bytes.subarray(0, end + 1).reduceRight((sum, byte) => sum * 128 + (byte & 127), 0);
  return `${content.session_id} ${index}`;
}

const indexesIn = async (person: TestAccount, roomId: string): Promise<readonly string[]> => {
  const path = `/rooms/${encodeURIComponent(roomId)}/messages?dir=b&limit=100`;
  const { chunk } = await person.call<{ chunk: { type: string; content: never }[] }>("GET", path);
  return chunk.filter(({ type }) => type === "m.room.encrypted").map(keyIndexOf);
};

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
  cpSync(account, copy, { recursive: true });
  await run((app) => app.restore(), "two", "three");
  rmSync(account, { recursive: true });
  cpSync(copy, account, { recursive: true });

  const statesAfterwards: SessionState[] = [];
  await run(async (app) => {
    const old = await app.restore();
    const states: SessionState[] = [];
    old?.followState((state) => states.push(state));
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
  expect(new Set(await indexesIn(ada, roomId)).size).toBe(4);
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
    await chat.reach((rows) => rows.some(({ body, isLocalEcho }) => body === text && !isLocalEcho));
    await app.close();
  }
  const sessions = (await indexesIn(ada, roomId)).map((index) => index.split(" ")[0]);
  expect(new Set(sessions).size).toBe(2);
});
