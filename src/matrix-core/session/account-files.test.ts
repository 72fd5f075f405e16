/*
 * Takes an account store through sign-in, opening and removal in a fresh temporary folder, with
 * real files and a real database. The later tests make the key missing or unreadable, and tell
 * from the folders that remain what became of the old account.
 */
import { mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { CoreError } from "../../shared/core-error.ts";
import { openSecretStore, type SecretStore } from "../secrets/secret-store.ts";
import { AccountStore, type SessionRecord } from "./account-files.ts";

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
 * `create` returns open files; the database is closed here so that a test can open, move or delete
 * them afterwards.
 */
const begin = async (record: SessionRecord) => (await accounts.create(record, TOKENS)).database.close();
/**
 * The prefix also catches folders that were set aside, or left under a temporary name.
 */
const folders = () => readdirSync(root).filter((name) => name.startsWith("account"));

test("keeps an account until it is removed, in files that only the reader opens", async () => {
  expect(await accounts.open()).toBeUndefined();
  await begin(KIM);
  const files = await accounts.open();
  expect(files?.record).toEqual(KIM);
  expect(files?.tokens()).toEqual(TOKENS);
  const inside = readdirSync(join(root, "account")).map((name) => join("account", name));
  // The write-ahead log is there while the database is open, so the modes are checked before it is
  // closed.
  expect(inside).toContain("account/store.db-wal");
  for (const file of ["test-secrets.json", ...inside])
    expect(statSync(join(root, file)).mode & 0o777, file).toBe(0o600);
  expect(statSync(join(root, "account")).mode & 0o777).toBe(0o700);
  files?.database.close();

  await accounts.remove(KIM);
  expect(await accounts.open()).toBeUndefined();
  expect(folders()).toEqual([]);
});

test("an account whose key is gone is lost, and makes room for the next", async () => {
  await begin(KIM);
  // This must equal the name that the store derives from KIM's user and device.
  await secrets.remove("master key of @kim:x on ONE");
  await expect(accounts.open()).rejects.toMatchObject({ kind: "SessionLost" });
  await begin(ADA);
  expect(folders()).toEqual(["account"]);
});

test("an account that can't be opened just now is not lost, and the next sign-in sets it aside", async () => {
  await begin(KIM);
  const locked = vi.spyOn(secrets, "read").mockRejectedValue(new CoreError({ kind: "NoSecretService", message: "" }));
  await expect(accounts.open()).rejects.toMatchObject({ kind: "NoSecretService" });
  // `create` reads the old key as well, and would fail too if the mock stayed. As the key is
  // found, the old folder is renamed, which makes two.
  locked.mockRestore();
  await begin(ADA);
  expect(folders()).toHaveLength(2);
  const files = await accounts.open();
  expect(files?.record.userId).toBe("@ada:x");
  files?.database.close();
});
