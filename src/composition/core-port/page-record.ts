import type { OnPage } from "../../common/core/page-records.ts";

/**
 * A value of the core port as the page reads it: a field without a value is gone, and the few fields of another form are
 * turned. What needs no change is the same object, so that most records cost no copy.
 */
export function pageRecord<Value>(value: Value): OnPage<Value> {
  return converted(value) as OnPage<Value>;
}

/** The fields that the page holds otherwise. Only rooms have an `inviter`, only remembered places `spaceRooms`. */
const TURNED: ReadonlyMap<string, (value: unknown) => readonly [name: string, value: unknown]> = new Map([
  ["inviter", (name) => ["inviterName", name]],
  ["spaceRooms", (rooms) => ["spaceRooms", new Map(Object.entries(rooms as object))]],
]);

/**
 * Whether the value needs no change, nor anything in it. The first list of a start has thousands of fields, and all of
 * this runs for the first time then, so it is written for that.
 */
function isAsRead(value: unknown): boolean {
  if (typeof value !== "object") return value !== undefined;
  if (value === null) return false;
  if (Array.isArray(value)) return value.every(isAsRead);
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return true;
  for (const name in value) {
    if (TURNED.has(name) || !isAsRead((value as Record<string, unknown>)[name])) return false;
  }
  return true;
}

function converted(value: unknown): unknown {
  if (isAsRead(value)) return value;
  if (typeof value !== "object" || value === null) return undefined;
  if (Array.isArray(value)) return value.map(converted);
  const fields = Object.entries(value).filter(([, field]) => field !== undefined && field !== null);
  return Object.fromEntries(
    fields.map(([name, field]) => TURNED.get(name)?.(field) ?? ([name, converted(field)] as const)),
  );
}
