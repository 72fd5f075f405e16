/*
 * Puts a small homeserver behind `OneTimeKeys` and checks which uploads reach it, and in what
 * order. `firstOnesFirst` lies around `over`, so each part of a split upload still passes the
 * check for keys that went up before. Every test compares the bodies that arrived.
 */
import { expect, test } from "vitest";
import { OneTimeKeys } from "./key-uploads.ts";

const KEYS = { one_time_keys: { "signed_curve25519:A": {}, "signed_curve25519:B": {} } };
const DEVICE = { device_keys: { device_id: "A" } };

/**
 * Uploads keys as a device does, some of them together; a homeserver answers with each status in turn: 0 where the answer is
 * lost, and -1 where the upload is.
 */
async function upload(
  bodies: readonly (object | readonly object[])[],
  ...statuses: readonly number[]
): Promise<readonly object[]> {
  const taken: object[] = [];
  const left = [...statuses];
  // Grows for a status of 0 too: those keys are there, though the device never hears of it.
  let held = 0;
  const oneTimeKeys = new OneTimeKeys();
  const send = oneTimeKeys.firstOnesFirst(
    oneTimeKeys.over(async (_, init) => {
      const body = JSON.parse(String(init?.body));
      // One status goes to each request, not to each body: a split upload takes several. Once they
      // are used up, it is 200.
      const status = left.shift() ?? 200;
      if (status === -1) throw new TypeError("fetch failed");
      taken.push(body);
      if (status < 300) held += Object.keys(body.one_time_keys ?? {}).length;
      if (status === 0) throw new TypeError("fetch failed");
      return Response.json({ one_time_key_counts: { signed_curve25519: held } }, { status });
    }),
  );
  const post = (body: object): Promise<unknown> => {
    const init = { method: "POST", body: JSON.stringify(body) };
    return send("https://talvero.test/_matrix/client/v3/keys/upload", init).catch(() => undefined);
  };
  for (const together of bodies) await Promise.all([together].flat().map(post));
  return taken;
}

test.each([
  ["was lost", 0, {}],
  ["was that it failed", 502, {}],
  ["was that it takes none of them", 429, KEYS.one_time_keys],
])(
  "a one-time key whose upload's answer %s goes up again only where nobody can have got it",
  async (_, status, again) => {
    // Only a 4xx answer has `over` forget the keys. After 0 or 502 they still count as sent, and
    // the second upload goes without them.
    expect(await upload([KEYS, KEYS], status)).toEqual([KEYS, { one_time_keys: again }]);
  },
);

test("a new device is told of with its keys where the homeserver doesn't take these alone", async () => {
  const first = { ...DEVICE, ...KEYS };
  expect(await upload([first])).toEqual([KEYS, DEVICE]);
  expect(await upload([first], 400)).toEqual([KEYS, first]);
});

test.each([
  ["never arrived", [-1], [{ one_time_keys: {} }, KEYS, DEVICE]],
  ["arrived, and its answer never did", [0], [KEYS, { one_time_keys: {} }, DEVICE]],
  ["met a homeserver that failed", [502], [KEYS, { one_time_keys: {} }, KEYS, DEVICE]],
])("nobody hears of a new device without keys where the first upload of them %s", async (_, statuses, taken) => {
  const first = { ...DEVICE, ...KEYS };
  // For -1, the second try finds the keys marked as sent and uploads none; the count of 0 has them
  // forgotten, so they go up, and then the device. For 0, the count is 2 at once, and no further
  // upload of keys is needed.
  expect(await upload([first, first], ...statuses)).toEqual(taken);
});

test("a new device's keys go up once where two uploads of them begin together", async () => {
  const first = { ...DEVICE, ...KEYS };
  expect(await upload([[first, first]])).toEqual([KEYS, DEVICE, { one_time_keys: {} }, DEVICE]);
});
