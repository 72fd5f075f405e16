import type { OnPage } from "../../common/core/page-records.ts";

/**
 * A value of the core port as the page reads it: a field without a value is gone, and the few fields of another form are
 * turned. What needs no change is the same object.
 */
export function pageRecord<Value>(value: Value): OnPage<Value> {
  return converted(value) as OnPage<Value>;
}

/** The fields that the page holds otherwise. Only rooms have an `inviter`, only remembered places `spaceRooms`. */
const TURNED: Readonly<Record<string, (value: unknown) => [name: string, value: unknown]>> = {
  inviter: (name) => ["inviterName", name],
  spaceRooms: (rooms) => ["spaceRooms", new Map(Object.entries(rooms as object))],
};

const isEmpty = (value: unknown): boolean => value === undefined || value === null;

function converted(value: unknown): unknown {
  if (typeof value !== "object" || value === null) return value ?? undefined;
  if (ArrayBuffer.isView(value) || value instanceof ArrayBuffer) return value;
  if (Array.isArray(value)) {
    const elements = value.map(converted);
    return elements.every((element, index) => element === value[index]) ? value : elements;
  }
  const fields = Object.entries(value);
  const next = fields.flatMap(([name, field]) =>
    isEmpty(field) ? [] : [TURNED[name]?.(field) ?? [name, converted(field)]],
  );
  const isSame =
    next.length === fields.length &&
    next.every(([name, field], at) => name === fields[at]?.[0] && field === fields[at]?.[1]);
  return isSame ? value : Object.fromEntries(next);
}
