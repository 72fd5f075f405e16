import { expect, it, onTestFinished } from "vitest";
import { answering } from "../../testing/answering.ts";
import { TestAccount } from "../../testing/homeserver.ts";
import { plainSession } from "../../testing/plain-session.ts";
import { changesOf } from "../session/changes.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { deviceOperations, readDevice } from "./devices.ts";

it("takes of a device what the homeserver tells sensibly", () => {
  const device_id = "ABCDEF";
  expect(readDevice({ device_id, display_name: null, last_seen_ts: null })).toEqual({ id: device_id });
  // The leading space and the right-to-left override are taken off the name, and a time as far off
  // as 1e300 is dropped instead of failing the whole device.
  expect(readDevice({ device_id, display_name: " \u202EPhone", last_seen_ts: 1e300 })).toEqual({
    id: device_id,
    name: "Phone",
  });
  expect(readDevice({ device_id, last_seen_ts: 1_767_600_000_000 })).toEqual({
    id: device_id,
    lastSeenMs: 1_767_600_000_000,
  });
  // Without an id nothing else about a device counts, and what is no record at all is treated
  // alike.
  expect([readDevice({ display_name: "Nameless" }), readDevice("ABCDEF"), readDevice(null)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});

it("names a device once more although the homeserver asks to wait", async () => {
  const account = { user_id: "@kim:t", device_id: "DESK", access_token: "none" };
  const { context, close } = plainSession(new TestAccount("http://127.0.0.1:9", "", account));
  onTestFinished(close);
  context.changes.publish({ ...changesOf(), missed: false });
  let display_name = "Laptop";
  // The first rename takes the undefined and succeeds. The second takes the error, waits out its
  // 1100 ms and succeeds on a further try, when the list is empty.
  const refusals = [undefined, new HomeserverError({ kind: "RateLimited", message: "no", retryAfterMs: 1100 })];
  const homeserver = answering({
    devices: async () => ({ devices: [{ device_id: "DESK", display_name }] }),
    async renameDevice(_, name) {
      const refusal = refusals.shift();
      if (refusal) throw refusal;
      display_name = name;
      return {};
    },
  });
  const { renameDevice } = deviceOperations({ ...context, homeserver }, {} as CryptoLink, "Password");
  await renameDevice("DESK", "Old laptop");
  await renameDevice("DESK", "Desk");
  expect(display_name).toBe("Desk");
});
