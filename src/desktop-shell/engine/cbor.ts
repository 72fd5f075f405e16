/**
 * The part of CBOR that the engine's protocol speaks: every message is an envelope that holds one record. Byte arrays
 * cross as they are, which is why the link speaks it and not JSON.
 */

export type CborValue =
  | null
  | undefined
  | boolean
  | number
  | string
  | Uint8Array
  | readonly CborValue[]
  | { readonly [name: string]: CborValue };

const UNSIGNED = 0;
const NEGATIVE = 1;
const BYTES = 2;
const TEXT = 3;
const LIST = 4;
const RECORD = 5;
const TAG = 6;
/** A byte array to a JSON reader would be base64: the protocol's mark of its binary fields. */
const BINARY_TAG = 0xd6;
const BINARY_TAG_NUMBER = 22;
const OPEN_LIST = 0x9f;
const OPEN_RECORD = 0xbf;
const STOP = 0xff;

/** An envelope's head: the tag for embedded CBOR, then a byte array's head with a length of four bytes. */
const ENVELOPE_HEAD_LENGTH = 7;
const ENVELOPE_HEAD = [0xd8, 0x18, 0x5a, 0, 0, 0, 0];

/** The length of the whole message that begins with these bytes, or none while its head isn't complete. */
export function cborMessageLength(start: Buffer): number | undefined {
  if (start.length < ENVELOPE_HEAD_LENGTH) return undefined;
  if (start[0] !== 0xd8 || start[2] !== 0x5a) throw new Error("the engine sent something that is no message");
  return start.readUInt32BE(3) + ENVELOPE_HEAD_LENGTH;
}

function head(kind: number, value: number): Buffer {
  if (value < 24) return Buffer.from([(kind << 5) | value]);
  if (value < 0x100) return Buffer.from([(kind << 5) | 24, value]);
  const bytes = Buffer.alloc(value < 0x10000 ? 3 : 5);
  if (value < 0x10000) {
    bytes[0] = (kind << 5) | 25;
    bytes.writeUInt16BE(value, 1);
  } else {
    bytes[0] = (kind << 5) | 26;
    bytes.writeUInt32BE(value, 1);
  }
  return bytes;
}

/** A value that isn't made of others, as its pieces. */
function plainPieces(value: null | undefined | boolean | number | string | Uint8Array): readonly Uint8Array[] {
  if (value === null || value === undefined) return [Buffer.from([0xf6])];
  if (typeof value === "boolean") return [Buffer.from([value ? 0xf5 : 0xf4])];
  if (typeof value === "string") {
    const text = Buffer.from(value, "utf8");
    return [head(TEXT, text.length), text];
  }
  if (value instanceof Uint8Array) return [Buffer.from([BINARY_TAG]), head(BYTES, value.length), value];
  if (Number.isInteger(value) && Math.abs(value) < 2 ** 31)
    return [value < 0 ? head(NEGATIVE, -1 - value) : head(UNSIGNED, value)];
  const bytes = Buffer.alloc(9);
  bytes[0] = 0xfb;
  bytes.writeDoubleBE(value, 1);
  return [bytes];
}

/** Writes a message as pieces to send one after another; long byte arrays are among them uncopied. */
export function writeCbor(message: CborValue): readonly Uint8Array[] {
  const pieces: Uint8Array[] = [];
  let size = 0;
  const put = (...more: readonly Uint8Array[]): void => {
    for (const piece of more) {
      pieces.push(piece);
      size += piece.length;
    }
  };
  const write = (value: CborValue): void => {
    if (typeof value !== "object" || value === null || value instanceof Uint8Array) {
      put(...plainPieces(value));
      return;
    }
    const envelope = Buffer.from(ENVELOPE_HEAD);
    put(envelope);
    const start = size;
    if (Array.isArray(value)) {
      put(Buffer.from([OPEN_LIST]));
      for (const item of value) write(item);
    } else {
      put(Buffer.from([OPEN_RECORD]));
      for (const [name, field] of Object.entries(value)) {
        if (field === undefined) continue;
        write(name);
        write(field);
      }
    }
    put(Buffer.from([STOP]));
    envelope.writeUInt32BE(size - start, 3);
  };
  write(message);
  return pieces;
}

/** Reads one whole message. Byte arrays in the result share the message's memory. */
export function readCbor(message: Buffer): unknown {
  let at = 0;
  const length = (info: number): number => {
    if (info < 24) return info;
    const size = 2 ** (info - 24);
    at += size;
    if (size === 8) return Number(message.readBigUInt64BE(at - size));
    if (size > 8) throw new Error("the engine sent a length that is unknown");
    return message.readUIntBE(at - size, size);
  };
  const bytes = (info: number): Buffer => {
    const size = length(info);
    at += size;
    return message.subarray(at - size, at);
  };
  const read = (): unknown => {
    const first = message.readUInt8(at++);
    const info = first & 31;
    switch (first >> 5) {
      case UNSIGNED:
        return length(info);
      case NEGATIVE:
        return -1 - length(info);
      case BYTES:
        // Untagged, the engine's way to write a text that isn't plain ASCII.
        return bytes(info).toString("utf16le");
      case TEXT:
        return bytes(info).toString("utf8");
      case LIST: {
        const list: unknown[] = [];
        while (message[at] !== STOP) list.push(read());
        at += 1;
        return list;
      }
      case RECORD: {
        const fields: [string, unknown][] = [];
        while (message[at] !== STOP) fields.push([read() as string, read()]);
        at += 1;
        return Object.fromEntries(fields);
      }
      case TAG: {
        const tag = length(info);
        const inner = message.readUInt8(at++);
        if (tag === BINARY_TAG_NUMBER) return bytes(inner & 31);
        length(inner & 31);
        return read();
      }
      default:
        if (first === 0xf4 || first === 0xf5) return first === 0xf5;
        if (first === 0xf6) return null;
        if (first !== 0xfb) throw new Error(`the engine sent a value of the unknown kind ${first}`);
        at += 8;
        return message.readDoubleBE(at - 8);
    }
  };
  return read();
}
