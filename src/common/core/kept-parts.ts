/**
 * A newer value in which every part that equals the older one's is the older one's, so that memoised views of such a part
 * are not drawn again. The value itself is always a new one.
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

/** Most records are flat and have nothing to keep: thousands of them are compared without a copy of each. */
function keptFields(older: Fields, newer: Fields): Fields {
  let fields: Record<string, unknown> | undefined;
  for (const name of Object.keys(newer)) {
    const part = kept(older[name], newer[name]);
    if (Object.is(part, newer[name])) continue;
    fields ??= { ...newer };
    fields[name] = part;
  }
  return fields ?? newer;
}

function keptItems(older: readonly unknown[], newer: readonly unknown[]): readonly unknown[] {
  const shift = newer.length - older.length;
  let hasMoved = false;
  return newer.map((value, index) => {
    const item = hasMoved ? undefined : kept(older[index], value);
    if (!hasMoved && (shift === 0 || item === older[index])) return item;
    // Something came or went here: what follows is compared with what it was before it moved.
    hasMoved = true;
    return kept(older[index - shift], value);
  });
}
