export type Fields = Readonly<Record<string, unknown>>;

/** Whether a value has named fields; a list has none. */
export const isRecord = (value: unknown): value is Fields =>
  typeof value === "object" && value !== null && !Array.isArray(value);
