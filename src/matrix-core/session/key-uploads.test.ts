import { expect, test } from "vitest";
import { firstKeysFirst, OneTimeKeys } from "./key-uploads.ts";

const KEYS = { one_time_keys: { "signed_curve25519:A": {}, "signed_curve25519:B": {} } };
const DEVICE = { device_keys: { device_id: "A" } };

/** Uploads keys as a device does; a homeserver answers with each status in turn, 0 where the answer is lost. */
async function upload(bodies: readonly object[], ...statuses: readonly number[]): Promise<readonly object[]> {
  const taken: object[] = [];
  const left = [...statuses];
  const send = firstKeysFirst(
    new OneTimeKeys().over(async (_, init) => {
      taken.push(JSON.parse(String(init?.body)));
      const status = left.shift() ?? 200;
      if (status === 0) throw new TypeError("fetch failed");
      return Response.json({}, { status });
    }),
  );
  for (const body of bodies) {
    const init = { method: "POST", body: JSON.stringify(body) };
    await send("https://talvero.test/_matrix/client/v3/keys/upload", init).catch(() => undefined);
  }
  return taken;
}

test.each([
  ["was lost", 0, {}],
  ["was that it failed", 502, {}],
  ["was that it takes none of them", 429, KEYS.one_time_keys],
])(
  "a one-time key whose upload's answer %s goes up again only where nobody can have got it",
  async (_, status, again) => {
    expect(await upload([KEYS, KEYS], status)).toEqual([KEYS, { one_time_keys: again }]);
  },
);

test("a new device is told of with its keys where the homeserver doesn't take these alone", async () => {
  const first = { ...DEVICE, ...KEYS };
  expect(await upload([first])).toEqual([KEYS, DEVICE]);
  expect(await upload([first], 400)).toEqual([KEYS, first]);
});
