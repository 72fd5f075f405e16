/**
 * A newer value in which every part that equals the older one's is the older one's, so that views of such a part are
 * not drawn again. The value itself is always a new one.
 */
export function withKeptParts<Value>(older: unknown, newer: Value): Value {
  if (Array.isArray(newer)) return (Array.isArray(older) ? keptItems(older, newer) : newer) as Value;
  return isRecord(newer) && isRecord(older) ? (keptFields(older, newer) as Value) : newer;
}

type Fields = Readonly<Record<string, unknown>>;

function isRecord(value: unknown): value is Fields {
  return typeof value === "object" && value !== null && Object.getPrototypeOf(value) === Object.prototype;
}

/** The older value where both are equal all through. */
function kept(older: unknown, newer: unknown): unknown {
  if (Object.is(older, newer)) return older;
  if (Array.isArray(newer)) {
    if (!Array.isArray(older)) return newer;
    const items = keptItems(older, newer);
    return items.length === older.length && items.every((item, index) => item === older[index]) ? older : items;
  }
  if (!isRecord(newer) || !isRecord(older)) return newer;
  const fields = keptFields(older, newer);
  const names = Object.keys(fields);
  const isSame = names.length === Object.keys(older).length && names.every((name) => fields[name] === older[name]);
  return isSame ? older : fields;
}

const keptFields = (older: Fields, newer: Fields): Fields =>
  Object.fromEntries(Object.entries(newer).map(([name, value]) => [name, kept(older[name], value)]));

function keptItems(older: readonly unknown[], newer: readonly unknown[]): readonly unknown[] {
  const items = newer.map((item, index) => kept(older[index], item));
  const shift = newer.length - older.length;
  const moved = shift === 0 ? -1 : items.findIndex((item, index) => item !== older[index]);
  if (moved < 0) return items;
  // Something came or went there: what follows is compared with what it was before it moved.
  return items.map((item, index) => (index < moved ? item : kept(older[index - shift], newer[index])));
}
