/*
 * Hands `readableKeys` the text of answers as a homeserver may give them, and looks at what is
 * left. Two of the tests parse the result again and compare objects; the one between them compares
 * the text itself, as an answer that fits must come back unchanged.
 */
import { expect, test } from "vitest";
import { readableKeys } from "./key-lists.ts";

const ADA = "@ada:a.org";
const EVE = "@eve:b.org";
const keys = { algorithms: ["m.olm"], keys: { "ed25519:A": "key" } };

test.each<[string, object, object]>([
  [
    "a person's devices",
    { device_keys: { [ADA]: { A: keys }, [EVE]: 7 } },
    { device_keys: { [ADA]: { A: keys }, [EVE]: {} } },
  ],
  ["somebody who is nobody", { device_keys: { [ADA]: {}, constructor: {} } }, { device_keys: { [ADA]: {} } }],
  ["an identity", { master_keys: { [EVE]: null, [ADA]: keys } }, { master_keys: { [ADA]: keys } }],
  ["a whole list", { device_keys: [], failures: 7, more: 7 }, { device_keys: {}, failures: {}, more: 7 }],
  [
    "keys to be used once",
    { one_time_keys: { [EVE]: { E: 7, F: { odd: {}, ":": {} } }, [ADA]: { A: { "signed_curve25519:AAAA": keys } } } },
    { one_time_keys: { [EVE]: { F: {} }, [ADA]: { A: { "signed_curve25519:AAAA": keys } } } },
  ],
])("%s that can't be read is left out, and all beside it kept", (_, answer, readable) => {
  expect(JSON.parse(readableKeys(JSON.stringify(answer)))).toEqual(readable);
});

// Parsed and written again, the first would lose its spaces, and `1.0` would become `1`: `toBe`
// holds only where the very text comes back.
test.each([`{ "device_keys": {"${ADA}": {"A": {"n": 1.0}}} }`, "<h1>Bad Gateway</h1>", "7"])(
  "an answer that fits, or that is none, stays as it is: %s",
  (answer) => {
    expect(readableKeys(answer)).toBe(answer);
  },
);

test("whoever an answer leaves out has no devices, unless their homeserver failed", () => {
  const answer = { device_keys: { [ADA]: { A: keys } }, failures: { "c.org": {} } };
  // `c.org` is among the failures, so Cid isn't named, while Eve on `b.org` gets an empty record.
  const { device_keys } = JSON.parse(readableKeys(JSON.stringify(answer), [ADA, EVE, "@cid:c.org"]));
  expect(device_keys).toEqual({ [ADA]: { A: keys }, [EVE]: {} });
});
