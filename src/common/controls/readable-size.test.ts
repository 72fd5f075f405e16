/*
 * Checks `readableSize` where its result changes form: below zero, at the first unit, at the
 * rounding limit and past the last unit.
 */
import { expect, test } from "vitest";
import { readableSize } from "./readable-size.ts";

// 52 bytes under 1024 KB are about 1023.949 KB and stay; 51 under are about 1023.9502 KB, which
// would round to 1024.0, and so move on to MB.
test.each([
  [-3, "0 B"],
  [1023, "1023 B"],
  [1024, "1.0 KB"],
  [1024 * 1024 - 52, "1023.9 KB"],
  [1024 * 1024 - 51, "1.0 MB"],
  [1024 ** 5, "1024.0 TB"],
])("%i bytes are %s", (bytes, text) => {
  expect(readableSize(bytes)).toBe(text);
});
