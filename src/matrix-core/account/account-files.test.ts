/*
 * Puts one account's folder through sign-in, restart, damage and removal, on real files in a
 * temporary root. Most tests follow one path: create() the files, close them, change something on
 * the disk or among the secrets, then open() or create() again and compare what came through.
 * Closing before the harm matters, because close() writes the copy of own.db that a later opening
 * may fall back on. The root, the secret store and the AccountStore are made anew before each
 * test, so no test sees another's account.
 */
import {
  cpSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CoreError } from "../../shared/core-error.ts";
import { openSecretStore, type SecretStore } from "../secrets/secret-store.ts";
import { Vault } from "../secrets/vault.ts";
import { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import { OWN_TABLES } from "../storage/own-tables.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import { AccountStore } from "./account-files.ts";
import { OWN, type SessionRecord } from "./own-file.ts";

const KIM: SessionRecord = { userId: "@kim:x", deviceId: "ONE", baseUrl: "https://x", way: "Password" };
const ADA: SessionRecord = { ...KIM, userId: "@ada:x" };
const TOKENS = { accessToken: "secret token" };

let root: string;
let secrets: SecretStore;
let accounts: AccountStore;

beforeEach(() => {
  vi.stubEnv("TALVERO_E2E", "1");
  root = mkdtempSync(join(tmpdir(), "talvero-accounts-"));
  secrets = openSecretStore("Talvero test", root);
  accounts = new AccountStore(root, secrets);
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(root, { recursive: true });
});

/**
 * Leaves a finished account on the disk with nothing open, as after a normal end of the app.
 */
const begin = async (record: SessionRecord) => (await accounts.create(record, TOKENS)).close();
/**
 * Matches by prefix, so that account.new, account.gone and folders set aside are counted too, not
 * just "account".
 */
const folders = () => readdirSync(root).filter((name) => name.startsWith("account"));

test("the account's own file is small again once a large picture has gone out", async () => {
  await begin(KIM);
  const file = join(root, "account", OWN);
  // The first round stores five million characters and the file must outgrow that number; the
  // second takes the value away and the file must fall below it again. The file is opened here
  // without the shrinks option, so what create() chose has to hold for later openings.
  for (const picture of ["a".repeat(5_000_000), undefined]) {
    const own = new Database(file, OWN_TABLES);
    keepValue(own, "picture", picture);
    own.close();
    expect(statSync(file).size > 5_000_000).toBe(picture !== undefined);
  }
});

test("keeps an account until it is removed, in files that only the reader opens", async () => {
  expect(await accounts.open()).toBeUndefined();
  await begin(KIM);
  const files = await accounts.open();
  expect(files?.record).toEqual(KIM);
  expect(files?.tokens()).toEqual(TOKENS);
  const inside = readdirSync(join(root, "account")).map((name) => join("account", name));
  // Listed while the files are open: the write-ahead log lies beside the store then, and its mode
  // has to be checked as well.
  expect(inside).toContain("account/store.db-wal");
  for (const file of ["test-secrets.json", ...inside])
    expect(statSync(join(root, file)).mode & 0o777, file).toBe(0o600);
  expect(statSync(join(root, "account")).mode & 0o777).toBe(0o700);
  files?.close();

  await accounts.remove(KIM);
  expect(await accounts.open()).toBeUndefined();
  expect(folders()).toEqual([]);
});

test("what a killed app left of an account that it was deleting goes with the next start", async () => {
  await begin(KIM);
  // The state between the two halves of remove(), which renames the folder before it deletes it.
  // With no "account" there, open() clears the renamed one and reports that nobody is stored.
  renameSync(join(root, "account"), join(root, "account.gone"));
  expect(await accounts.open()).toBeUndefined();
  expect(folders()).toEqual([]);
});

test("an account whose key is gone is lost, and makes room for the next", async () => {
  await begin(KIM);
  // The name has to match what the store builds from user and device, or the key would stay and
  // open() would succeed.
  await secrets.remove("master key of @kim:x on ONE");
  await expect(accounts.open()).rejects.toMatchObject({ kind: "SessionLost" });
  // create() can still read whose folder it is, finds neither a key nor unsent words, and deletes
  // it. Had it been set aside, two folders would be listed.
  await begin(ADA);
  expect(folders()).toEqual(["account"]);
});

test("an account that can't be opened just now is not lost, and the next sign-in sets it aside", async () => {
  await begin(KIM);
  // A failing read differs from one that finds nothing: the key may be there again later, so the
  // error keeps its kind and doesn't become "SessionLost".
  const locked = vi.spyOn(secrets, "read").mockRejectedValue(new CoreError({ kind: "NoSecretService", message: "" }));
  await expect(accounts.open()).rejects.toMatchObject({ kind: "NoSecretService" });
  locked.mockRestore();
  // KIM's key can be read again, so the old folder counts as usable and is renamed. That makes two
  // folders: the one set aside and ADA's.
  await begin(ADA);
  expect(folders()).toHaveLength(2);
  const files = await accounts.open();
  expect(files?.record.userId).toBe("@ada:x");
  files?.close();
});

const KEY_NAME = "master key of @kim:x on ONE";

// Each function runs after KIM's files are closed and before ADA signs in. The last does nothing,
// because create() itself sets aside a folder whose key is still there.
test.each<[string, () => Promise<unknown>]>([
  ["the homeserver ended", () => accounts.retire(KIM)],
  [
    "has lost its key for a while",
    async () => {
      const key = (await secrets.read(KEY_NAME)) as Uint8Array;
      await secrets.remove(KEY_NAME);
      // With the key away but words in the folder, this sign-in has to set the folder aside and
      // not delete it. The key written back afterwards lets KIM's next session open the seals.
      await begin(ADA);
      await secrets.write(KEY_NAME, key);
    },
  ],
  ["could not be opened", async () => undefined],
])("what somebody had still to send goes on in their next session after one that %s", async (_, lose) => {
  const files = await accounts.create(KIM, TOKENS);
  const write = "INSERT INTO outbox (content, transaction_id, room_id, type, state, time) VALUES (?, ?, ?, ?, ?, ?)";
  // Of the three states, "Sent" has nothing left to do and must not come along; "Failed" and
  // "Sending" must.
  for (const [id, state] of Object.entries({ first: "Failed", "long there": "Sent", second: "Sending" })) {
    files.own.run(write, files.vault.seal("outbox", `${id} words`), id, "!room:x", "m.room.message", state, 1);
  }
  files.own.run("INSERT INTO draft VALUES ('!room:x', '', ?, 1)", files.vault.seal("drafts", "half a"));
  mkdirSync(join(files.folder, "staged"));
  writeFileSync(join(files.folder, "staged/file"), "its file");
  files.close();
  await lose();

  // Another person on the same computer gets none of KIM's messages, and KIM's folder has to
  // outlast her sign-in and her removal.
  const ada = await accounts.create(ADA, TOKENS);
  expect(ada.own.all("SELECT * FROM outbox")).toEqual([]);
  ada.close();
  await accounts.remove(ADA);
  // Somebody may have made a copy of what lies there.
  for (const name of folders()) cpSync(join(root, name), join(root, `account.1${name.length}`), { recursive: true });
  // A new device has a new key, so the words must be opened with the old one and sealed again for
  // this vault. The copied folders hold the same messages, yet each may arrive once.
  const next = await accounts.create({ ...KIM, deviceId: "TWO" }, TOKENS);
  const messages = next.own.all<{ content: Uint8Array; room_id: string }>("SELECT * FROM outbox ORDER BY number");
  expect(messages.map(({ content, room_id }) => [`${next.vault.open("outbox", content)}`, room_id])).toEqual([
    ["first words", "!room:x"],
    ["second words", "!room:x"],
  ]);
  const draft = next.own.get<{ content: Uint8Array }>("SELECT * FROM draft");
  expect(`${next.vault.open("drafts", draft?.content as Uint8Array)}`).toBe("half a");
  expect(readFileSync(join(next.folder, "staged/file"), "utf8")).toBe("its file");
  next.close();
  // create() ends with open(), which deletes the folders that were taken over and the old device's
  // key. Otherwise the next sign-in would bring the same words again.
  expect(await secrets.read(KEY_NAME)).toBeUndefined();
  expect(folders().filter((name) => name !== "account")).toEqual([]);
});

const store = () => join(root, "account/store.db");

test.each<[string, () => void]>([
  ["is no database any more", () => writeFileSync(store(), "x".repeat(50_000))],
  ["was cut off", () => truncateSync(store(), 8000)],
  ["is empty", () => truncateSync(store(), 0)],
  ["is gone", () => rmSync(store())],
  [
    "has a newer Talvero's tables",
    () => {
      const database = new Database(store(), SESSION_TABLES);
      // One step above what this program knows, so the file is whole but its version is too high.
      // Such a store is replaced, though nothing in it is damaged.
      database.run(`PRAGMA user_version = ${SESSION_TABLES.length + 1}`);
      database.close();
    },
  ],
])("a store that %s is begun anew, and nothing of the reader's own goes with it", async (_, harm) => {
  const files = await accounts.create(KIM, TOKENS);
  keepValue(files.own, "words", "unsent");
  keepValue(files.database, "cache", 1);
  files.close();
  harm();
  const again = await accounts.open();
  // toEqual passes over properties that are undefined, so the isHandedIn that tokens() adds
  // doesn't count as a difference here.
  expect([again?.record, again?.tokens()]).toEqual([KIM, TOKENS]);
  expect(keptValue(again?.own as Database, "words")).toBe("unsent");
  expect(keptValue(again?.database as Database, "cache")).toBeUndefined();
  again?.close();
});

test("a store in which damage was found in use is begun anew at the next opening", async () => {
  const files = await accounts.create(KIM, TOKENS);
  keepValue(files.database, "cache", 1);
  mkdirSync(join(files.folder, "media"));
  // Writes a mark into own.db and leaves the store itself alone, so it has to come before close().
  // The next opening acts on the mark.
  files.giveUpStore();
  files.close();
  const again = await accounts.open();
  expect(readdirSync(files.folder)).not.toContain("media");
  expect(keptValue(again?.database as Database, "cache")).toBeUndefined();
  // Shows that the mark is cleared once the store is new: if it stayed, the third opening would
  // throw this value away too.
  keepValue(again?.database as Database, "cache", 2);
  again?.close();
  const third = await accounts.open();
  expect(keptValue(third?.database as Database, "cache")).toBe(2);
  third?.close();
});

const own = () => join(root, "account/own.db");

test.each<[string, () => void]>([
  ["is no database any more", () => writeFileSync(own(), "x".repeat(50_000))],
  ["is damaged at its end", () => writeFileSync(own(), readFileSync(own()).fill("x", 9000))],
  ["is empty", () => truncateSync(own(), 0)],
  ["is gone", () => rmSync(own())],
])("an account's own file that %s gives way to its copy, and without one is not taken for none", async (_, harm) => {
  const files = await accounts.create(KIM, TOKENS);
  // Many rows, so that there is content behind byte 9000, where the second case begins its damage.
  for (let number = 0; number < 500; number += 1) keepValue(files.own, `words ${number}`, "of some length");
  files.close();
  harm();
  const again = await accounts.open();
  // Newer ones may have been used since.
  expect([again?.record, again?.tokens()]).toEqual([KIM, { ...TOKENS, isHandedIn: true }]);
  expect(keptValue(again?.own as Database, "words 499")).toBe("of some length");
  again?.close();

  // The copy is removed after close(), which has just written it again. In the case of a missing
  // own.db, store.db still shows that an account is there, so the answer is "Damaged" and not an
  // empty one.
  rmSync(join(root, "account/own.copy.db"));
  harm();
  await expect(accounts.open()).rejects.toMatchObject({ kind: "Damaged" });
});

test("an account's own file that is there and can't be read is not taken for a damaged one", async () => {
  await begin(KIM);
  rmSync(own());
  // A folder in the file's place makes the opening fail without any damage. The copy, which may be
  // older, must not replace the file for that.
  mkdirSync(own());
  await expect(accounts.open()).rejects.toMatchObject({ kind: "Store" });
});

test("takes over who was signed in with an earlier version, and what they had written", async () => {
  const key = new Uint8Array(32).fill(5);
  await secrets.write("master key of @kim:x on ONE", key);
  mkdirSync(join(root, "account"));
  // Built with the first step of the tables alone and without an own.db, so record, tokens, outbox
  // and draft all lie in store.db.
  const earlier = new Database(store(), SESSION_TABLES.slice(0, 1));
  keepValue(earlier, "session/record", KIM);
  earlier.run("INSERT INTO meta VALUES ('session/tokens', ?)", new Vault(key).sealJson("tokens", TOKENS));
  // The earlier outbox and draft name a room by its number. 7 has to become "!room:x" on the way,
  // since own.db keeps room ids.
  earlier.run("INSERT INTO room (number, room_id) VALUES (7, '!room:x'), (8, '!other:x')");
  earlier.run(
    `INSERT INTO outbox (transaction_id, room, type, content, state, time)
     VALUES ('one', 7, 'm.room.message', x'01', 'Sending', 1), ('two', 7, 'm.room.message', x'02', 'Failed', 2)`,
  );
  earlier.run("INSERT INTO draft (room, thread, content, time) VALUES (7, '', x'03', 3)");
  earlier.close();
  // The second round shows that the takeover happens once: repeated, it would list the messages
  // twice or fail.
  for (const _ of ["the first start", "the second"]) {
    const files = await accounts.open();
    expect([files?.record, files?.tokens()]).toEqual([KIM, TOKENS]);
    expect(files?.own.all("SELECT transaction_id AS id, room_id AS room, state FROM outbox ORDER BY number")).toEqual([
      { id: "one", room: "!room:x", state: "Sending" },
      { id: "two", room: "!room:x", state: "Failed" },
    ]);
    expect(files?.own.all("SELECT room_id AS room, thread FROM draft")).toEqual([{ room: "!room:x", thread: "" }]);
    expect(files?.database.get("SELECT room_id FROM room WHERE number = 7")).toEqual({ room_id: "!room:x" });
    files?.close();
  }
});
