import type { OnPage } from "../../common/core/page-records.ts";

/**
 * A value of the core port as the page reads it: a field without a value is gone, and the few fields of another form are
 * turned. What needs no change is the same object, so that most records cost no copy.
 */
export function pageRecord<Value>(value: Value): OnPage<Value> {
  return converted(value) as OnPage<Value>;
}

/** The fields that the page holds otherwise. Only rooms have an `inviter`, only remembered places `spaceRooms`. */
const TURNED: ReadonlyMap<string, { readonly name: string; readonly turn: (value: object) => unknown }> = new Map([
  ["inviter", { name: "inviterName", turn: (name) => name }],
  ["spaceRooms", { name: "spaceRooms", turn: (rooms) => new Map(Object.entries(rooms)) }],
]);

function converted(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value ?? undefined;
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return value;
  return Array.isArray(value) ? convertedList(value) : convertedRecord(value as Record<string, unknown>);
}

function convertedList(list: readonly unknown[]): readonly unknown[] {
  let next: unknown[] | undefined;
  for (const [index, element] of list.entries()) {
    const turned = converted(element);
    if (turned === element) continue;
    next ??= [...list];
    next[index] = turned;
  }
  return next ?? list;
}

function convertedRecord(record: Readonly<Record<string, unknown>>): unknown {
  const names = Object.keys(record);
  let next: Record<string, unknown> | undefined;
  for (const [at, name] of names.entries()) {
    const field = record[name] ?? undefined;
    const other = TURNED.get(name);
    const turned = field !== undefined && other ? other.turn(field as object) : converted(field);
    if (!next && turned === field && field !== undefined && !other) continue;
    next ??= Object.fromEntries(names.slice(0, at).map((earlier) => [earlier, record[earlier]]));
    if (turned !== undefined) next[other?.name ?? name] = turned;
  }
  return next ?? record;
}
