/*
 * Checks that a message written for a port reads back as the same value, and which of its parts
 * travel outside the text. The tests go through one helper that plays both ends: it writes the
 * message, hands the long parts over by id and reads the text again. Bytes go apart from exactly
 * LONG_BYTES on; one byte fewer stays in the text.
 */
import { describe, expect, it } from "vitest";
import { NODE_BASE64 } from "./node-base64.ts";
import { LONG_BYTES, portWriter, readPortText } from "./port-codec.ts";

/**
 * The values run from 0 to 250 and start over, so the pattern doesn't line up with blocks of 256
 * and a shifted block shows.
 */
const bytesOf = (length: number): Uint8Array => Uint8Array.from({ length }, (_, at) => at % 251);

/** Writes the message, carries its parts over and reads it again, as a port does. */
function crossed(
  message: unknown,
  longText?: number,
): { readonly value: unknown; readonly longLengths: readonly number[] } {
  const { text, long } = portWriter(NODE_BASE64, longText)(message);
  const read = readPortText(text, NODE_BASE64);
  // The reader must announce the same ids and lengths, in the same order, as the writer gave out.
  expect(read.wanted).toEqual(long.map(({ id, bytes }) => ({ id, length: bytes.length })));
  const parts = new Map(long.map(({ id, bytes }) => [id, bytes]));
  return {
    value: read.message((id) => parts.get(id) as Uint8Array),
    longLengths: long.map((part) => part.bytes.length),
  };
}

describe("a message that crosses a port", () => {
  const sparse: unknown[] = ["first"];
  // Places 1 and 2 are real gaps, and the length is 4.
  sparse[3] = "last";

  it.each<[string, unknown]>([
    ["plain values", { type: "request", id: 1, args: ['a "$b" b', 1.5, true, null, { deep: [{}] }] }],
    ["absent arguments in their places", { args: [undefined, 1, undefined] }],
    ["an absent message", undefined],
    ["numbers that aren't finite", [Number.NaN, Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY]],
    ["records that own the mark's key", { $b: 7, n: 2, inner: { $b: { $b: undefined, rest: bytesOf(2) } } }],
    ["a record with a key of the language", JSON.parse('{"__proto__": {"a": 1}, "bytes": {"$b": null}}')],
    ["no bytes", { bytes: bytesOf(0) }],
    ["bytes of a larger buffer's middle", { bytes: bytesOf(100).subarray(10, 20) }],
    ["bytes just below the long ones", bytesOf(LONG_BYTES - 1)],
  ])("keeps %s", (_, message) => {
    const { value, longLengths } = crossed(message);
    expect(value).toEqual(message);
    // toEqual passes over the order of keys; the JSON text does not.
    expect(JSON.stringify(value)).toBe(JSON.stringify(message));
    expect(longLengths).toEqual([]);
  });

  it("keeps the length of a list with gaps", () => {
    expect(crossed({ args: sparse }).value).toEqual({ args: ["first", undefined, undefined, "last"] });
  });

  it("sends long bytes apart from the text", () => {
    const message = { first: bytesOf(LONG_BYTES), list: [undefined, bytesOf(3_000_000)] };
    const { value, longLengths } = crossed(message);
    expect(longLengths).toEqual([LONG_BYTES, 3_000_000]);
    const back = value as typeof message;
    expect(Buffer.compare(back.first, message.first)).toBe(0);
    expect(Buffer.compare(back.list[1] as Uint8Array, message.list[1] as Uint8Array)).toBe(0);
    expect(back.list[0]).toBeUndefined();
  });

  it.each<[string, unknown, readonly number[]]>([
    ["a text", { names: ["Zoë", "李"], all: true, none: [undefined] }, [56]],
    ["a text whose own bytes travel apart", { name: "a".repeat(50), bytes: bytesOf(LONG_BYTES) }, [LONG_BYTES]],
  ])("sends %s that is long as bytes", (_, message, lengths) => {
    // With a limit of 40, the first text goes as 56 bytes, three more than its characters, since
    // "ë" takes two bytes in UTF-8 and "李" three. In the second case only the message's own bytes
    // travel apart, though its text is over the limit too.
    const { value, longLengths } = crossed(message, 40);
    expect(value).toEqual(message);
    expect(longLengths).toEqual(lengths);
  });

  it("leaves an absent field out", () => {
    // The keys are compared because toEqual would take an undefined field for an absent one.
    expect(Object.keys(crossed({ id: 1, error: undefined, args: [undefined] }).value as object)).toEqual([
      "id",
      "args",
    ]);
  });
});
