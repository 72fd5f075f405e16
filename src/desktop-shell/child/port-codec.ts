/**
 * How a structured message of a port is written as text, and read back.
 *
 * The text is JSON, so that both ends use their engine's own fast reader. What JSON lacks is written as a record with
 * the one key `$b`: `null` is an absent value that keeps its place, a text is a short byte array in base64, a number
 * (with the length beside it in `n`) names a long byte array that travels apart from the text, a list holds the name
 * of a number that isn't finite, and a record is a record of the message's own that has a key `$b`. A message may also
 * travel as such bytes altogether: then its text is `{"$b": number, "n": length, "all": true}`.
 */

/** Byte arrays from this length on travel apart from their message's text. */
export const LONG_BYTES = 32 * 1024;

const MARK = "$b";

/** How this process writes bytes as base64 and reads them; Node and the page have different fast ways. */
export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

/** A byte array that travels apart from its message. */
export interface LongBytes {
  readonly id: number;
  readonly bytes: Uint8Array;
}

interface WrittenMessage {
  readonly text: string;
  /** In the order of their ids; they must reach the other end before the text is read. */
  readonly long: readonly LongBytes[];
}

export interface ReadMessage {
  /** The long byte arrays that the message needs. */
  readonly wanted: readonly { readonly id: number; readonly length: number }[];
  /** The message, once the wanted byte arrays are there. */
  readonly message: (bytes: (id: number) => Uint8Array) => unknown;
}

/** Whether JSON would change the value on its way. It looks at every part of every message, and so makes nothing new. */
function needsMark(value: unknown): boolean {
  if (typeof value === "number") return !Number.isFinite(value);
  if (typeof value !== "object") return value === undefined;
  if (value === null) return false;
  if (Array.isArray(value)) {
    // A place that holds nothing reads as an absent value.
    for (let index = 0; index < value.length; index += 1) if (needsMark(value[index])) return true;
    return false;
  }
  if (value instanceof Uint8Array || Object.hasOwn(value, MARK)) return true;
  const fields = value as Readonly<Record<string, unknown>>;
  for (const name in fields) if (fields[name] !== undefined && needsMark(fields[name])) return true;
  return false;
}

/** Writes messages of one port. Texts from the length `longText` on travel as bytes. */
export function portWriter(base64: Base64, longText = Number.POSITIVE_INFINITY): (message: unknown) => WrittenMessage {
  let nextId = 1;
  const written = (text: string, long: readonly LongBytes[]): WrittenMessage => {
    if (text.length < longText || long.length > 0) return { text, long };
    const whole = { id: nextId++, bytes: new TextEncoder().encode(text) };
    return { text: JSON.stringify({ [MARK]: whole.id, n: whole.bytes.length, all: true }), long: [whole] };
  };
  return (message) => {
    if (!needsMark(message)) return written(JSON.stringify(message), []);
    const long: LongBytes[] = [];
    const marked = (value: unknown): unknown => {
      if (value === undefined) return { [MARK]: null };
      if (typeof value === "number") return Number.isFinite(value) ? value : { [MARK]: [String(value)] };
      if (typeof value !== "object" || value === null) return value;
      if (value instanceof Uint8Array) {
        if (value.length < LONG_BYTES) return { [MARK]: base64.encode(value) };
        const id = nextId++;
        long.push({ id, bytes: value });
        return { [MARK]: id, n: value.length };
      }
      if (Array.isArray(value)) return Array.from(value, marked);
      const fields = Object.entries(value).filter(([, field]) => field !== undefined);
      const record = Object.fromEntries(fields.map(([name, field]) => [name, marked(field)]));
      return Object.hasOwn(value, MARK) ? { [MARK]: record } : record;
    };
    return written(JSON.stringify(marked(message)), long);
  };
}

type Json = null | boolean | number | string | Json[] | { [name: string]: Json };

/** Reads a message's text; its long byte arrays are asked for by id once the caller has them. */
export function readPortText(text: string, base64: Base64): ReadMessage {
  const written = JSON.parse(text) as Json;
  if (!text.includes(`"${MARK}"`)) return { wanted: [], message: () => written };
  const { [MARK]: id, n: length, all } = written as { readonly [name: string]: Json };
  if (all === true && typeof id === "number" && typeof length === "number") {
    const wholeText = (bytes: Uint8Array): string => new TextDecoder().decode(bytes);
    return { wanted: [{ id, length }], message: (bytes) => readPortText(wholeText(bytes(id)), base64).message(bytes) };
  }
  const wanted: { id: number; length: number }[] = [];
  const find = (value: Json): void => {
    if (typeof value !== "object" || value === null) return;
    const mark = Array.isArray(value) ? undefined : value[MARK];
    if (typeof mark === "number") wanted.push({ id: mark, length: (value as { n: number }).n });
    else for (const inner of Object.values(mark ?? value)) find(inner);
  };
  find(written);
  return {
    wanted,
    message: (bytes) => {
      const fieldsOf = (record: { [name: string]: Json }): unknown =>
        Object.fromEntries(Object.entries(record).map(([name, field]) => [name, value(field)]));
      const value = (from: Json): unknown => {
        if (typeof from !== "object" || from === null) return from;
        if (Array.isArray(from)) return from.map(value);
        const mark = from[MARK];
        if (mark === undefined) return fieldsOf(from);
        if (mark === null) return undefined;
        if (typeof mark === "string") return base64.decode(mark);
        if (typeof mark === "number") return bytes(mark);
        return Array.isArray(mark) ? Number(mark[0]) : fieldsOf(mark as { [name: string]: Json });
      };
      return value(written);
    },
  };
}
