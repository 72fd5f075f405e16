import { randomBytes } from "node:crypto";
import { existsSync, rmSync } from "node:fs";
import { mkdir, rename, rm } from "node:fs/promises";
import { join } from "node:path";
import { CoreError, reasonOf } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { isDiskFull } from "../../shared/node/disk-space.ts";
import { syncFolder } from "../../shared/node/sync-folder.ts";
import { SIGNED_IN_AGAIN } from "../crypto/known-device.ts";
import type { SecretStore } from "../secrets/secret-store.ts";
import { Vault } from "../secrets/vault.ts";
import { hasUnsent } from "../sending/left-words.ts";
import type { Tokens } from "../session/renewal.ts";
import { Database, isDamage, removeDatabase, versionOf } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import { OWN_TABLES } from "../storage/own-tables.ts";
import { MEDIA_FOLDER, SESSION_TABLES } from "../storage/session-tables.ts";
import { copyOwnFile, HANDED_IN, hasOwnFile, OWN, openOwnFile, RECORD, type SessionRecord, STORE } from "./own-file.ts";
import { asideOf, holdsWords, keepWordsOnly, type TakenOver, takeEarlierWords } from "./set-aside.ts";

const log = new Logger("matrix-core/account/account-files");

/** An account's files, open. */
export interface AccountFiles {
  readonly folder: string;
  /** Where the encryption layer keeps the device's keys. */
  readonly keyFile: string;
  readonly record: SessionRecord;
  /** The store: what the homeserver has too. */
  readonly database: Database;
  /** What no homeserver can give back: the reader's own words, and the tokens. */
  readonly own: Database;
  /** The store is damaged: the next opening begins it anew. */
  giveUpStore(): void;
  readonly vault: Vault;
  tokens(): Tokens;
  /** The new access token, with the refresh token, is on the disk when it returns. */
  keepTokens(tokens: Tokens): void;
  /** Keeps what was found out of the session. Never fails: the next start finds it out again. */
  noteRecord(record: SessionRecord): void;
  /** The reader signs out: should the app end before that has, the next start finishes it. */
  noteSignOut(): void;
  isSignedOut(): boolean;
  /** These files for the session that was signed in again. */
  signedInAgain(record: SessionRecord, tokens: Tokens): AccountFiles;
  close(): void;
}

const FOLDER = "account";
const KEYS = "crypto.db";
const TOKENS = "session/tokens";
/** Kept from the moment that the store is found damaged until it is made anew. */
const STORE_DAMAGED = "session/store-damaged";

/** Kept from the moment that the reader signs out until the files are deleted. */
const SIGNED_OUT = "session/signed-out";

/** The earlier sessions whose words are in this one's file, until their folders are deleted. */
const TAKEN_OVER = "session/taken-over";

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

  /**
   * The stored account, or nothing. Fails with the kind "SessionLost" when its key is gone for good, and with another one
   * when the account is there and can't be opened.
   */
  async open(): Promise<AccountFiles | undefined> {
    if (!this.#isThere()) {
      await this.#clearGone();
      return undefined;
    }
    const own = this.#openOwn();
    try {
      const record = recordIn(own);
      const key = await this.#secrets.read(secretName(record));
      if (!key) throw new CoreError({ kind: "SessionLost", message: "the stored session's key is gone" });
      await this.#removeTakenOver(own, record);
      return openFiles(this.#folder, record, own, this.#openStore(own), new Vault(key));
    } catch (error) {
      own.close();
      throw this.failure(error);
    }
  }

  /** Who is stored, without opening anything that is secret. */
  storedRecord(): SessionRecord | undefined {
    return this.#look(recordIn);
  }

  /** Whether a sign-out from the stored account may lose something of the reader's. */
  hasUnsent(): boolean {
    return this.#look(hasUnsent) ?? false;
  }

  /**
   * Begins the files of a new sign-in. They are all there, or none of them is. What the reader wrote in earlier sessions
   * that could not go on comes along.
   */
  async create(record: SessionRecord, tokens: Tokens): Promise<AccountFiles> {
    const fresh = `${this.#folder}.new`;
    await rm(fresh, { recursive: true, force: true });
    await mkdir(fresh, { recursive: true, mode: 0o700 });
    const aside = asideOf(this.#folder);
    const key = randomBytes(32);
    // A picture on its way to the homeserver lies in it for a while, and every start reads the whole file.
    const own = new Database(join(fresh, OWN), OWN_TABLES, { shrinks: true });
    try {
      const vault = new Vault(key);
      const taken = await takeEarlierWords(this.#folder, this.#vaultOf(record.userId), { own, vault, folder: fresh });
      own.durably(() => {
        keepValue(own, RECORD, record);
        keepValue(
          own,
          TAKEN_OVER,
          taken.map((each) => ({ ...each, folder: each.folder === this.#folder ? aside : each.folder })),
        );
        writeTokens(own, vault, tokens);
      });
      copyOwnFile(own, fresh);
    } finally {
      own.close();
    }
    await this.#secrets.write(secretName(record), key);
    await this.#makeRoom(aside);
    await rename(fresh, this.#folder);
    await syncFolder(join(this.#folder, ".."));
    const files = await this.open();
    if (!files) throw new Error("the new account's files are gone");
    return files;
  }

  /** Goes on as a new device, whose keys are still to be made. Everything else in the files stays. */
  async renew(files: AccountFiles, record: SessionRecord, tokens: Tokens): Promise<AccountFiles> {
    const key = await this.#secrets.read(secretName(files.record));
    if (!key) throw new CoreError({ kind: "SessionLost", message: "the stored session's key is gone" });
    await this.#secrets.write(secretName(record), key);
    removeDatabase(files.keyFile);
    const renewed = files.signedInAgain({ ...record, publicKey: undefined, isKeyless: undefined }, tokens);
    copyOwnFile(files.own, this.#folder);
    if (secretName(record) !== secretName(files.record)) await this.#secrets.remove(secretName(files.record));
    return renewed;
  }

  /** Deletes the account's files and its key. Its databases must be closed. */
  async remove(record: SessionRecord): Promise<void> {
    await this.#clearGone();
    if (existsSync(this.#folder)) await rename(this.#folder, this.#gone);
    try {
      // Without it nobody reads what stays of them until the next start, should the app end now.
      await this.#secrets.remove(secretName(record));
    } finally {
      await this.#clearGone();
    }
  }

  get #gone(): string {
    return `${this.#folder}.gone`;
  }

  #clearGone(): Promise<void> {
    return rm(this.#gone, { recursive: true, force: true });
  }

  /** Deletes the files of a session that the homeserver ended, but for what its reader would miss. */
  async retire(record: SessionRecord): Promise<void> {
    if (holdsWords(this.#folder)) await keepWordsOnly(this.#folder);
    else await this.remove(record);
  }

  /** Gives what opens a session's seals, if it is the person's and its key is there. */
  #vaultOf(userId: string): (record: SessionRecord) => Promise<Vault | undefined> {
    return async (record) => {
      const key = record.userId === userId ? await this.#secrets.read(secretName(record)) : undefined;
      return key && new Vault(key);
    };
  }

  /** After the files are in place: what they took over from earlier sessions must not be taken over again. */
  async #removeTakenOver(own: Database, now: SessionRecord): Promise<void> {
    const taken = keptValue<readonly TakenOver[]>(own, TAKEN_OVER);
    if (!taken) return;
    for (const { folder, record } of taken) {
      await rm(folder, { recursive: true, force: true });
      if (secretName(record) !== secretName(now)) await this.#secrets.remove(secretName(record));
    }
    keepValue(own, TAKEN_OVER, undefined);
  }

  /** Reads something of the stored account's own file; nothing where none is stored. */
  #look<Value>(read: (own: Database) => Value): Value | undefined {
    if (!this.#isThere()) return undefined;
    using own = this.#openOwn();
    return read(own);
  }

  #isThere(): boolean {
    return hasOwnFile(this.#folder) || existsSync(join(this.#folder, STORE));
  }

  #openOwn(): Database {
    try {
      return openOwnFile(this.#folder);
    } catch (error) {
      throw this.failure(error);
    }
  }

  /** The store, which is begun anew when it can't be read: a sync fills it again. */
  #openStore(own: Database): Database {
    const file = join(this.#folder, STORE);
    if (!keptValue(own, STORE_DAMAGED)) {
      try {
        return new Database(file, SESSION_TABLES);
      } catch (error) {
        // A newer Talvero that gave way to this one may have changed its tables.
        if (!isDamage(error) && versionOf(file) <= SESSION_TABLES.length) throw error;
      }
    }
    log.warn("the store can't be read and is begun anew");
    removeDatabase(file);
    // The new store knows nothing of them, and would let them lie for good.
    rmSync(join(this.#folder, MEDIA_FOLDER), { recursive: true, force: true });
    keepValue(own, STORE_DAMAGED, undefined);
    return new Database(file, SESSION_TABLES);
  }

  /** Why the account could not be opened, by what the reader can do about it. */
  failure(error: unknown): unknown {
    if (error instanceof CoreError) return error;
    const kind = isDiskFull(this.#folder) ? "DiskFull" : isDamage(error) ? "Damaged" : "Store";
    return new CoreError({ kind, message: reasonOf(error) });
  }

  /** A stored account that could not be opened so far may still be of use: it is set aside, unless nothing is left of it. */
  async #makeRoom(aside: string): Promise<void> {
    if (!existsSync(this.#folder)) return;
    const record = await Promise.try(() => this.storedRecord()).catch(() => undefined);
    const isLost = record !== undefined && (await this.#secrets.read(secretName(record))) === undefined;
    if (isLost && !holdsWords(this.#folder)) {
      await rm(this.#folder, { recursive: true, force: true });
      return;
    }
    await rename(this.#folder, aside);
    log.warn("a stored session that could not be opened is set aside", { folder: aside });
  }
}

const recordIn = (own: Database): SessionRecord => keptValue(own, RECORD) as SessionRecord;

function writeTokens(own: Database, vault: Vault, { isHandedIn, ...tokens }: Tokens): void {
  own.run(
    "INSERT INTO meta (name, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value",
    TOKENS,
    vault.sealJson("tokens", tokens),
  );
  keepValue(own, HANDED_IN, isHandedIn || undefined);
}

function openFiles(
  folder: string,
  record: SessionRecord,
  own: Database,
  database: Database,
  vault: Vault,
): AccountFiles {
  const note = (name: string, value: unknown): void => {
    try {
      keepValue(own, name, value);
    } catch (error) {
      log.warn("what was found out of the session could not be kept", { name, error });
    }
  };
  return {
    folder,
    keyFile: join(folder, KEYS),
    record,
    database,
    own,
    vault,
    tokens() {
      const sealed = own.value<Uint8Array>("SELECT value FROM meta WHERE name = ?", TOKENS);
      if (!sealed) throw new CoreError({ kind: "SessionLost", message: "the stored session has no tokens" });
      return { ...vault.openJson<Tokens>("tokens", sealed), isHandedIn: keptValue<true>(own, HANDED_IN) };
    },
    giveUpStore: () => note(STORE_DAMAGED, true),
    keepTokens: (tokens) => own.durably(() => writeTokens(own, vault, tokens)),
    noteRecord: (changed) => note(RECORD, changed),
    noteSignOut: () => note(SIGNED_OUT, true),
    isSignedOut: () => keptValue<true>(own, SIGNED_OUT) ?? false,
    signedInAgain(changed, tokens) {
      own.durably(() => {
        keepValue(own, RECORD, changed);
        keepValue(own, SIGNED_IN_AGAIN, true);
        writeTokens(own, vault, tokens);
      });
      return openFiles(folder, changed, own, database, vault);
    },
    close() {
      if (own.isOpen) copyOwnFile(own, folder);
      database.close();
      own.close();
    },
  };
}
