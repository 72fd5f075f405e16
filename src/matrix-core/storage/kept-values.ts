import type { Database } from "./database.ts";

/**
 * Small values in a database's `meta` table, as JSON, each under the name of the family that keeps it ("rooms/places").
 * They outlive the build that kept them: a value that takes another form takes another name.
 */
export function keptValue<Value>(database: Database, name: string): Value | undefined {
  const text = database.value<string>("SELECT value FROM meta WHERE name = ?", name);
  return text === undefined ? undefined : JSON.parse(text);
}

/** Keeps a value, or forgets it. */
export function keepValue(database: Database, name: string, value: unknown): void {
  if (value === undefined) database.run("DELETE FROM meta WHERE name = ?", name);
  else {
    database.run(
      "INSERT INTO meta (name, value) VALUES (?, ?) ON CONFLICT DO UPDATE SET value = excluded.value",
      name,
      JSON.stringify(value),
    );
  }
}
