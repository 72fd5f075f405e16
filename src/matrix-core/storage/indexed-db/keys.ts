/**
 * The keys of records. They are kept as bytes that sort as the IndexedDB standard sorts keys: numbers, dates, texts,
 * bytes, lists.
 */
export type Key = number | string | Date | ArrayBuffer | Key[];

const NUMBER = 0x10;
const DATE = 0x20;
const TEXT = 0x30;
const BYTES = 0x40;
const LIST = 0x50;

function dataError(): DOMException {
  return new DOMException("this is no valid key", "DataError");
}

/** The bytes of a key. Fails with a "DataError" for what is no key. */
export function encodeKey(key: unknown): Buffer {
  const parts: Buffer[] = [];
  encodeInto(parts, key);
  return parts.length === 1 && parts[0] ? parts[0] : Buffer.concat(parts);
}

function encodeInto(parts: Buffer[], key: unknown): void {
  if (typeof key === "number") parts.push(encodeNumber(NUMBER, key));
  else if (key instanceof Date) parts.push(encodeNumber(DATE, key.getTime()));
  else if (typeof key === "string") parts.push(encodeText(key));
  else if (key instanceof ArrayBuffer || ArrayBuffer.isView(key)) parts.push(encodeBytes(bytesOf(key)));
  else if (Array.isArray(key)) {
    parts.push(Buffer.of(LIST));
    for (const element of key) encodeInto(parts, element);
    parts.push(Buffer.of(0));
  } else throw dataError();
}

function encodeNumber(tag: number, value: number): Buffer {
  if (Number.isNaN(value)) throw dataError();
  const bytes = Buffer.alloc(9);
  bytes[0] = tag;
  bytes.writeDoubleBE(value === 0 ? 0 : value, 1);
  flipNumber(bytes.subarray(1), (bytes[1] ?? 0) >= 0x80);
  return bytes;
}

/** Negative numbers get every bit turned, others the sign only: then their bytes sort as the numbers do. */
function flipNumber(bytes: Buffer, every: boolean): void {
  for (let index = 0; index < (every ? 8 : 1); index += 1) bytes[index] = (bytes[index] ?? 0) ^ (every ? 0xff : 0x80);
}

/** One, two or three bytes a code unit, none of them 0, which ends the text. */
function encodeText(text: string): Buffer {
  const bytes = Buffer.allocUnsafe(text.length * 3 + 2);
  let length = 0;
  const add = (byte: number): void => {
    bytes[length] = byte;
    length += 1;
  };
  add(TEXT);
  for (let index = 0; index < text.length; index += 1) {
    const unit = text.charCodeAt(index);
    if (unit < 0x7f) add(unit + 1);
    else if (unit < 0x3fff + 0x7f) {
      add(0x80 | ((unit - 0x7f) >> 8));
      add((unit - 0x7f) & 0xff);
    } else {
      add(0xc0 | (unit >> 10));
      add((unit >> 2) & 0xff);
      add((unit & 3) << 6);
    }
  }
  add(0);
  return bytes.subarray(0, length);
}

function encodeBytes(value: Uint8Array): Buffer {
  const bytes = [BYTES];
  for (const byte of value) {
    if (byte < 2) bytes.push(1, byte + 1);
    else bytes.push(byte);
  }
  bytes.push(0);
  return Buffer.from(bytes);
}

function bytesOf(value: ArrayBuffer | ArrayBufferView): Uint8Array {
  return value instanceof ArrayBuffer
    ? new Uint8Array(value)
    : new Uint8Array(value.buffer, value.byteOffset, value.byteLength);
}

/** The key that `encodeKey` made the bytes of. */
export function decodeKey(bytes: Uint8Array): Key {
  return decodeAt(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength), { at: 0 });
}

function decodeAt(bytes: Buffer, position: { at: number }): Key {
  const next = (): number => {
    const byte = bytes[position.at] ?? 0;
    position.at += 1;
    return byte;
  };
  const tag = next();
  if (tag === NUMBER || tag === DATE) {
    const copy = Buffer.from(bytes.subarray(position.at, position.at + 8));
    position.at += 8;
    flipNumber(copy, (copy[0] ?? 0) < 0x80);
    const value = copy.readDoubleBE(0);
    return tag === NUMBER ? value : new Date(value);
  }
  if (tag === TEXT) {
    const units: number[] = [];
    for (let byte = next(); byte !== 0; byte = next()) {
      if (byte < 0x80) units.push(byte - 1);
      else if (byte < 0xc0) units.push((((byte & 0x3f) << 8) | next()) + 0x7f);
      else units.push(((byte & 0x3f) << 10) | (next() << 2) | (next() >> 6));
    }
    return units.map((unit) => String.fromCharCode(unit)).join("");
  }
  if (tag === BYTES) {
    const values: number[] = [];
    for (let byte = next(); byte !== 0; byte = next()) values.push(byte === 1 ? next() - 1 : byte);
    return Uint8Array.from(values).buffer;
  }
  const elements: Key[] = [];
  while (bytes[position.at] !== 0) elements.push(decodeAt(bytes, position));
  position.at += 1;
  return elements;
}

/** Two ends of a range of keys, as bytes; for SQL that always has both. */
export interface Bounds {
  readonly lower: Uint8Array;
  readonly upper: Uint8Array;
  readonly lowerOpen: boolean;
  readonly upperOpen: boolean;
}

const LEAST = Buffer.alloc(0);
const GREATEST = Buffer.of(0xff);

/** A range of keys, by the name under which the standard knows it. */
export class IDBKeyRange {
  readonly lower: unknown;
  readonly upper: unknown;
  readonly lowerOpen: boolean;
  readonly upperOpen: boolean;
  readonly bounds: Bounds;

  constructor(lower: unknown, upper: unknown, lowerOpen: boolean, upperOpen: boolean) {
    this.lower = lower;
    this.upper = upper;
    this.lowerOpen = lowerOpen;
    this.upperOpen = upperOpen;
    this.bounds = {
      lower: lower === undefined ? LEAST : encodeKey(lower),
      upper: upper === undefined ? GREATEST : encodeKey(upper),
      lowerOpen: lower !== undefined && lowerOpen,
      upperOpen: upper !== undefined && upperOpen,
    };
  }

  static only(key: unknown): IDBKeyRange {
    if (key === undefined) throw dataError();
    return new IDBKeyRange(key, key, false, false);
  }

  static bound(lower: unknown, upper: unknown, lowerOpen = false, upperOpen = false): IDBKeyRange {
    if (lower === undefined || upper === undefined) throw dataError();
    const range = new IDBKeyRange(lower, upper, lowerOpen, upperOpen);
    const order = Buffer.compare(range.bounds.lower, range.bounds.upper);
    if (order > 0 || (order === 0 && (lowerOpen || upperOpen))) throw dataError();
    return range;
  }

  static lowerBound(key: unknown, open = false): IDBKeyRange {
    if (key === undefined) throw dataError();
    return new IDBKeyRange(key, undefined, open, true);
  }

  static upperBound(key: unknown, open = false): IDBKeyRange {
    if (key === undefined) throw dataError();
    return new IDBKeyRange(undefined, key, true, open);
  }
}

const EVERYTHING: Bounds = { lower: LEAST, upper: GREATEST, lowerOpen: false, upperOpen: false };

/** The ends of what a read or delete asks for: a key, a range, or everything. */
export function boundsOf(query: unknown): Bounds {
  if (query === undefined || query === null) return EVERYTHING;
  return (query instanceof IDBKeyRange ? query : IDBKeyRange.only(query)).bounds;
}
