import { closeSync, copyFileSync, existsSync, openSync, renameSync } from "node:fs";
import { join } from "node:path";
import { CoreError } from "../../shared/core-error.ts";
import type { ResumeWay } from "../../shared/core-port/account.ts";
import { Logger } from "../../shared/log.ts";
import { Database, isDamage, removeDatabase } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import { OWN_TABLES } from "../storage/own-tables.ts";
import { takeFromStore } from "./earlier-account.ts";

const log = new Logger("matrix-core/account/own-file");

export const OWN = "own.db";
export const STORE = "store.db";
/** As the file was when it was last closed. */
const COPY = "own.copy.db";

/** Who is signed in, and where. Nothing in it is secret. */
export interface SessionRecord {
  readonly userId: string;
  readonly deviceId: string;
  readonly baseUrl: string;
  /** As the reader named it. */
  readonly homeserver?: string | undefined;
  readonly way: ResumeWay;
  /** Of a browser sign-in: as whom this app is known to the homeserver's sign-in service. */
  readonly oauthClientId?: string | undefined;
  /** The device's public key, once it has its keys. */
  readonly publicKey?: string | undefined;
  /** The device's keys are gone for good: the next sign-in makes it another device. */
  readonly isKeyless?: boolean | undefined;
}

/** Under which the file says who is signed in; without that it is of no use. */
export const RECORD = "session/record";

/** Kept while the session's refresh token may be used up. */
export const HANDED_IN = "session/tokens-handed-in";

export const hasOwnFile = (folder: string): boolean => [OWN, COPY].some((name) => existsSync(join(folder, name)));

/**
 * Opens the file of what no homeserver can give back. A damaged one gives way to its copy: what was written since is lost,
 * and what was sent since goes out again under the same transaction id, which doubles nothing.
 */
export function openOwnFile(folder: string): Database {
  const [file, copy, store] = [OWN, COPY, STORE].map((name) => join(folder, name)) as [string, string, string];
  try {
    return openSound(file, store);
  } catch (error) {
    if (!isLost(error) || !existsSync(copy)) throw error;
  }
  log.warn("the account's own file is damaged, and its copy takes its place");
  removeDatabase(file);
  copyFileSync(copy, file);
  const own = openSound(file, store);
  keepValue(own, HANDED_IN, true);
  return own;
}

const isLost = (error: unknown): boolean => isDamage(error) || (error instanceof CoreError && error.kind === "Damaged");

function openSound(file: string, store: string): Database {
  const own = new Database(file, OWN_TABLES);
  try {
    // It is small enough to be read whole.
    const answer = own.value("PRAGMA quick_check(1)");
    if (keptValue(own, RECORD) === undefined) takeFromStore(own, store);
    if (answer === "ok" && keptValue(own, RECORD) !== undefined) return own;
    throw new CoreError({ kind: "Damaged", message: `the account's own file is damaged: ${answer}` });
  } catch (error) {
    own.close();
    throw error;
  }
}

/** Keeps a copy of the file, in place of the one before unless the file is damaged. */
export function copyOwnFile(own: Database, folder: string): void {
  const fresh = join(folder, `${COPY}.new`);
  try {
    closeSync(openSync(fresh, "w", 0o600));
    own.run("VACUUM INTO ?", fresh);
    renameSync(fresh, join(folder, COPY));
  } catch (error) {
    log.warn("the account's own file could not be copied", { error });
  }
}
