import { randomBytes } from "node:crypto";
import { existsSync } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { CoreError } from "../../shared/core-error.ts";
import type { ResumeWay } from "../../shared/core-port/account.ts";
import { Logger } from "../../shared/log.ts";
import type { SecretStore } from "../secrets/secret-store.ts";
import { Vault } from "../secrets/vault.ts";
import { Database } from "../storage/database.ts";
import { RoomStore } from "../storage/room-store.ts";
import { SESSION_TABLES } from "../storage/session-tables.ts";
import type { Tokens } from "./connection.ts";

const log = new Logger("matrix-core/session/account-files");

/** Who is signed in, and where. Nothing in it is secret. */
export interface SessionRecord {
  readonly userId: string;
  readonly deviceId: string;
  readonly baseUrl: string;
  readonly way: ResumeWay;
  /** Of a browser sign-in: as whom this app is known to the homeserver's sign-in service. */
  readonly oauthClientId?: string | undefined;
}

/** An account's files, open. */
export interface AccountFiles {
  readonly folder: string;
  readonly record: SessionRecord;
  readonly database: Database;
  readonly vault: Vault;
  tokens(): Tokens;
  /** The new tokens are on the disk when it returns. */
  keepTokens(tokens: Tokens): void;
  /** The same files, with another record in them. */
  withRecord(record: SessionRecord): AccountFiles;
}

const FOLDER = "account";
const STORE = "store.db";
const RECORD = "session/record";
const TOKENS = "session/tokens";

const secretName = ({ userId, deviceId }: SessionRecord): string => `master key of ${userId} on ${deviceId}`;

/**
 * The files of the one account that is signed in: "account" in the user data folder. Its master key lies in the secret
 * service; without that key the files are worth nothing.
 */
export class AccountStore {
  readonly #folder: string;
  readonly #secrets: SecretStore;

  constructor(root: string, secrets: SecretStore) {
    this.#folder = join(root, FOLDER);
    this.#secrets = secrets;
  }

  /** The stored account, or nothing. Fails with the kind "SessionLost" when its key is gone for good. */
  async open(): Promise<AccountFiles | undefined> {
    if (!existsSync(join(this.#folder, STORE))) return undefined;
    const database = new Database(join(this.#folder, STORE), SESSION_TABLES);
    try {
      const record = new RoomStore(database).kept<SessionRecord>(RECORD);
      const key = record && (await this.#secrets.read(secretName(record)));
      if (!record || !key) throw new CoreError({ kind: "SessionLost", message: "the stored session's key is gone" });
      return openFiles(this.#folder, record, database, new Vault(key));
    } catch (error) {
      database.close();
      throw error;
    }
  }

  /** Who is stored, without opening anything that is secret. */
  storedRecord(): SessionRecord | undefined {
    if (!existsSync(join(this.#folder, STORE))) return undefined;
    const database = new Database(join(this.#folder, STORE), SESSION_TABLES);
    try {
      return new RoomStore(database).kept<SessionRecord>(RECORD);
    } finally {
      database.close();
    }
  }

  /** Begins the files of a new sign-in. They are all there, or none of them is. */
  async create(record: SessionRecord, tokens: Tokens): Promise<AccountFiles> {
    await this.#makeRoom();
    const fresh = `${this.#folder}.new`;
    await rm(fresh, { recursive: true, force: true });
    await mkdir(fresh, { recursive: true, mode: 0o700 });
    const key = randomBytes(32);
    await this.#secrets.write(secretName(record), key);
    const database = new Database(join(fresh, STORE), SESSION_TABLES);
    try {
      database.transaction(() => new RoomStore(database).keep(RECORD, record));
      openFiles(fresh, record, database, new Vault(key)).keepTokens(tokens);
    } finally {
      database.close();
    }
    await rename(fresh, this.#folder);
    return openFiles(this.#folder, record, new Database(join(this.#folder, STORE), SESSION_TABLES), new Vault(key));
  }

  /** Deletes the account's files and its key. Its database must be closed. */
  async remove(record: SessionRecord): Promise<void> {
    const gone = `${this.#folder}.gone`;
    await rm(gone, { recursive: true, force: true });
    if (existsSync(this.#folder)) await rename(this.#folder, gone);
    await rm(gone, { recursive: true, force: true });
    await this.#secrets.remove(secretName(record));
  }

  /** A stored account that could not be opened so far may still be of use: it is set aside, unless its key is gone. */
  async #makeRoom(): Promise<void> {
    if (!existsSync(this.#folder)) return;
    const record = this.#readable(() => this.storedRecord());
    const isLost = record !== undefined && (await this.#secrets.read(secretName(record))) === undefined;
    if (isLost) {
      await rm(this.#folder, { recursive: true, force: true });
      return;
    }
    const aside = `${this.#folder}.${new Date().toISOString().replace(/\D/g, "")}`;
    await rename(this.#folder, aside);
    log.warn("a stored session that could not be opened is set aside", { folder: aside });
  }

  #readable<Value>(read: () => Value): Value | undefined {
    try {
      return read();
    } catch {
      return undefined;
    }
  }
}

function openFiles(folder: string, record: SessionRecord, database: Database, vault: Vault): AccountFiles {
  return {
    folder,
    record,
    database,
    vault,
    tokens() {
      const row = database.get<{ value: Uint8Array }>("SELECT value FROM meta WHERE name = ?", TOKENS);
      if (!row) throw new CoreError({ kind: "SessionLost", message: "the stored session has no tokens" });
      return vault.openJson("tokens", row.value);
    },
    keepTokens(tokens) {
      database.run(
        "INSERT INTO meta (name, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value",
        TOKENS,
        vault.sealJson("tokens", tokens),
      );
    },
    withRecord(changed) {
      new RoomStore(database).keep(RECORD, changed);
      return openFiles(folder, changed, database, vault);
    },
  };
}
