import { existsSync } from "node:fs";
import { Database, versionOf } from "../storage/database.ts";
import { OWN_TAKEN_OUT, OWN_VALUES, SESSION_TABLES } from "../storage/session-tables.ts";

/**
 * Earlier versions kept what is the reader's own in the store. Takes it into the account's own file, where the store still
 * has it; the store lets go of it when it is opened next.
 */
export function takeFromStore(own: Database, file: string): void {
  const earlier = SESSION_TABLES.slice(0, SESSION_TABLES.indexOf(OWN_TAKEN_OUT));
  if (!existsSync(file) || versionOf(file) > earlier.length) return;
  using store = new Database(file, earlier);
  own.durably(() => {
    for (const name of OWN_VALUES) {
      const value = store.value<string | Uint8Array>("SELECT value FROM meta WHERE name = ?", name);
      if (value !== undefined) own.run("INSERT OR REPLACE INTO meta (name, value) VALUES (?, ?)", name, value);
    }
    own.run("DELETE FROM outbox");
    for (const row of store.each<Record<string, string>>(
      `SELECT transaction_id, room.room_id, thread, type, content, state, error, event_id, time FROM outbox
       JOIN room ON room.number = outbox.room ORDER BY outbox.number`,
    )) {
      own.run(
        `INSERT INTO outbox (transaction_id, room_id, thread, type, content, state, error, event_id, time)
         VALUES (?, ?, ?, ?, ?, ?, ?, ?, ?)`,
        ...Object.values(row),
      );
    }
    for (const row of store.each<Record<string, string>>(
      "SELECT room.room_id, thread, content, time FROM draft JOIN room ON room.number = draft.room",
    )) {
      own.run(
        "INSERT OR REPLACE INTO draft (room_id, thread, content, time) VALUES (?, ?, ?, ?)",
        ...Object.values(row),
      );
    }
  });
}
