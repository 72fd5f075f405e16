/** A record whose fields that may be undefined are optional instead. */
type Present<T> = { [K in keyof T as undefined extends T[K] ? never : K]: T[K] } & {
  [K in keyof T as undefined extends T[K] ? K : never]?: Exclude<T[K], undefined>;
};

/**
 * The record without its fields that hold undefined. On the core port a field is there with a value or not at all, so
 * records with optional fields are built through this.
 */
export function present<T extends object>(record: T): Present<T> {
  const kept: Record<string, unknown> = {};
  for (const [name, value] of Object.entries(record)) {
    if (value !== undefined) kept[name] = value;
  }
  return kept as Present<T>;
}
