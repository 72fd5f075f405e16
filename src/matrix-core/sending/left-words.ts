import { link, mkdir, readdir } from "node:fs/promises";
import { join } from "node:path";
import { syncFolder } from "../../shared/node/sync-folder.ts";
import type { Vault } from "../secrets/vault.ts";
import type { Database } from "../storage/database.ts";
import { SEALED_FOR } from "../storage/own-tables.ts";

/** Where the files of messages lie that are still to be sent. */
export const STAGED = "staged";

/** What else of the reader's own is of use to the account's next session. */
const VALUES = JSON.stringify(["crypto/unsaved-recovery-key", "gifs/favourites", "timeline/own-polls"]);

/**
 * What the reader did and the homeserver has yet to hear, as `session/errands.ts` notes it. Nobody would miss what only says
 * how far they have read.
 */
const ERRANDS = "SELECT name, value FROM meta WHERE name GLOB 'errands/*'";
const MISSED_ERRANDS = "SELECT 1 FROM meta WHERE name GLOB 'errands/*' AND name NOT GLOB 'errands/reading/*'";

/** An account's own file, open, with what opens its seals and the folder that it lies in. */
export interface OwnFile {
  readonly own: Database;
  readonly vault: Vault;
  readonly folder: string;
}

/** Whether there is a message that is not sent, a draft, or something else that the homeserver has yet to hear. */
export function hasUnsent(own: Database): boolean {
  const words = "SELECT 1 FROM outbox WHERE state != 'Sent' UNION ALL SELECT 1 FROM draft";
  return own.get(`${words} UNION ALL ${MISSED_ERRANDS} LIMIT 1`) !== undefined;
}

/** Whether a session that is over leaves something that its reader would miss. */
export function hasWords(own: Database): boolean {
  if (hasUnsent(own)) return true;
  const values = "SELECT 1 FROM meta WHERE name IN (SELECT value FROM json_each(?)) AND value != '[]' LIMIT 1";
  return own.get(values, VALUES) !== undefined;
}

/**
 * Brings unsent messages, drafts, errands and the like from an earlier session's file into the one of a new session. What is there
 * already, from a copy of the same file, comes only once.
 */
export async function takeWords(from: OwnFile, to: OwnFile): Promise<void> {
  const staged = await readdir(join(from.folder, STAGED)).catch(() => []);
  if (staged.length > 0) {
    await mkdir(join(to.folder, STAGED), { recursive: true });
    for (const name of staged) {
      await link(join(from.folder, STAGED, name), join(to.folder, STAGED, name)).catch(unlessThere);
    }
    await syncFolder(join(to.folder, STAGED));
  }
  const sealedAnew = (purpose: string, content: Uint8Array): Uint8Array =>
    to.vault.seal(purpose, from.vault.open(purpose, content));
  type Row = Record<string, string> & { readonly content: Uint8Array };
  to.own.durably(() => {
    for (const { content, ...row } of from.own.each<Row>(
      `SELECT content, transaction_id, room_id, thread, type, state, error, time FROM outbox
       WHERE state != 'Sent' ORDER BY number`,
    )) {
      to.own.run(
        `INSERT OR IGNORE INTO outbox (content, transaction_id, room_id, thread, type, state, error, time)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?)`,
        sealedAnew(SEALED_FOR.outbox, content),
        ...Object.values(row),
      );
    }
    for (const { content, ...row } of from.own.each<Row>("SELECT content, room_id, thread, time FROM draft")) {
      to.own.run(
        "INSERT OR REPLACE INTO draft (content, room_id, thread, time) VALUES (?, ?, ?, ?)",
        sealedAnew(SEALED_FOR.draft, content),
        ...Object.values(row),
      );
    }
    for (const { name, value } of from.own.each<{ name: string; value: Uint8Array }>(ERRANDS)) {
      to.own.run("INSERT OR REPLACE INTO meta (name, value) VALUES (?, ?)", name, sealedAnew(SEALED_FOR.errand, value));
    }
    for (const row of from.own.each<Record<string, string>>(
      "SELECT name, value FROM meta WHERE name IN (SELECT value FROM json_each(?))",
      VALUES,
    )) {
      to.own.run("INSERT OR REPLACE INTO meta (name, value) VALUES (?, ?)", ...Object.values(row));
    }
  });
}

function unlessThere(error: unknown): void {
  if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
}
