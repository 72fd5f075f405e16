import { renameSync } from "node:fs";
import { join } from "node:path";
import { CoreError, reasonOf } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { Database, isDamage, type Migrations, type Value } from "../storage/database.ts";

const log = new Logger("matrix-core/app/app-database");

/** The tables of the app's own file. */
export const APP_TABLES: Migrations = [
  `CREATE TABLE setting (name TEXT PRIMARY KEY, value TEXT NOT NULL) WITHOUT ROWID;
   CREATE TABLE emoji_use (emoji TEXT PRIMARY KEY, score REAL NOT NULL, time INTEGER NOT NULL) WITHOUT ROWID;`,
];

/**
 * What Talvero keeps for the reader outside any account. Everything is read once, at the opening; whoever changes
 * something changes its own copy first and then keeps it here.
 */
export interface AppDatabase {
  /** Each setting's value as JSON. */
  readonly settings: ReadonlyMap<string, string>;
  readonly emojiUse: readonly EmojiUse[];
  /** Fails with the kind "Store" when the disk does not take it. */
  keepSetting(name: string, value: string): void;
  keepEmojiUse(use: EmojiUse): void;
  close(): void;
}

export interface EmojiUse {
  readonly emoji: string;
  /** How much it had been used at `time`, old uses counting less. */
  readonly score: number;
  readonly time: number;
}

/**
 * Opens "app.db" in the user data folder. A damaged file is set aside and a new one begun; when there can be no file at
 * all, the app runs on its defaults and every write says that it was not kept.
 */
export function openAppDatabase(folder: string): AppDatabase {
  const { database, settings = [], emojiUse = [] } = open(join(folder, "app.db")) ?? {};
  const write = (sql: string, ...values: Value[]): void => {
    try {
      if (!database) throw new Error("the settings file could not be opened");
      database.run(sql, ...values);
    } catch (error) {
      throw new CoreError({ kind: "Store", message: reasonOf(error) });
    }
  };
  return {
    settings: new Map(settings.map(({ name, value }) => [name, value])),
    emojiUse,
    keepSetting: (name, value) => write("INSERT OR REPLACE INTO setting VALUES (?, ?)", name, value),
    keepEmojiUse: ({ emoji, score, time }) =>
      write("INSERT OR REPLACE INTO emoji_use VALUES (?, ?, ?)", emoji, score, time),
    close: () => database?.close(),
  };
}

interface OpenFile {
  readonly database: Database;
  readonly settings: readonly { readonly name: string; readonly value: string }[];
  readonly emojiUse: readonly EmojiUse[];
}

function open(path: string): OpenFile | undefined {
  try {
    return readWhole(path);
  } catch (error) {
    log.warn("the settings file could not be opened", { error });
    if (!isDamage(error)) return undefined;
  }
  try {
    renameSync(path, `${path}.damaged-${Date.now()}`);
    return readWhole(path);
  } catch (error) {
    log.error("no new settings file could be begun", { error });
    return undefined;
  }
}

/** Some damage shows only where the file is read. */
function readWhole(path: string): OpenFile {
  const database = new Database(path, APP_TABLES);
  try {
    return {
      database,
      settings: database.all("SELECT name, value FROM setting"),
      emojiUse: database.all("SELECT emoji, score, time FROM emoji_use"),
    };
  } catch (error) {
    database.close();
    throw error;
  }
}
