/*
 * Two people write in an encrypted room while the databases of one of them fail to commit, as on a
 * full disk. Once there is room again, both must read all four messages, each of them once.
 */
import { afterEach, expect, inject, test, vi } from "vitest";
import { type CoreFolder, coreFolder } from "../../testing/core-run.ts";
import { newAccount } from "../../testing/homeserver.ts";
import { followRoom } from "../../testing/open-messages.ts";
import { until } from "../../testing/plain-session.ts";
import { Database } from "../storage/database.ts";

const folders: CoreFolder[] = [];
afterEach(async () => {
  // Comes before the folders are removed, so that a test that broke off early leaves no failing
  // COMMIT to the removal or to a later test.
  vi.restoreAllMocks();
  await Promise.all(folders.splice(0).map((folder) => folder.remove()));
});

/** Has nothing more fit on the disk that holds the folder; gives what makes room again. */
function fillDisk({ path }: CoreFolder): () => void {
  // Taken before the spy is set; read afterwards, it would be the spy, which would call itself
  // without end.
  const { run } = Database.prototype;
  const filled = vi.spyOn(Database.prototype, "run").mockImplementation(function (this: Database, sql, ...values) {
    const { file } = this.get<{ file: string }>("PRAGMA database_list") ?? { file: "" };
    // Only COMMIT fails, and only for files below this folder: statements within a transaction
    // still run, and the other person's databases go on working.
    if (file.startsWith(path) && sql === "COMMIT") {
      throw Object.assign(new Error("database or disk is full"), { errcode: 13 });
    }
    return run.call(this, sql, ...values);
  });
  return () => filled.mockRestore();
}

test("what came, or was to go out, while the disk was full can be read once it has room", async () => {
  const homeserver = inject("homeserver");
  const [ada, bo] = await Promise.all([newAccount(homeserver, "ada"), newAccount(homeserver, "bo")]);
  const roomId = await ada.createRoom({ encrypted: true, invite: [bo] });
  await bo.join(roomId);
  const [hers, his] = await Promise.all(
    [ada, bo].map(async (person) => {
      const folder = coreFolder();
      folders.push(folder);
      const session = await (await folder.open()).loginWithPassword(homeserver, person.userName, person.password);
      return { folder, session, room: await followRoom(session, roomId) };
    }),
  );
  if (!hers || !his) throw new Error("two people write here");
  await Promise.all([ada, bo].map((person) => person.untilReachable()));
  const readsAll = (texts: readonly string[]) => (found: readonly string[]) =>
    texts.every((text) => found.includes(text));

  const states: string[] = [];
  his.session.followSync((state) => states.push(state));
  await until(
    () => states,
    () => states.at(-1) === "Running",
  );
  const makeRoom = fillDisk(his.folder);
  await hers.room.timeline.composer().send("one");
  await his.room.timeline.composer().send("two");
  // Waits until the sync has run into the full disk; otherwise room might be made before anything
  // had failed.
  await until(
    () => states,
    () => states.at(-1) === "Error",
  );
  await hers.room.timeline.composer().send("three");
  makeRoom();
  await his.room.timeline.composer().send("four");
  for (const { room } of [hers, his]) await until(room.texts, readsAll(["one", "two", "three", "four"]));
  // `readsAll` is content with duplicates: "one" shown twice would pass it, but gives five texts
  // here.
  for (const { room } of [hers, his]) expect(room.texts()).toHaveLength(4);
});
