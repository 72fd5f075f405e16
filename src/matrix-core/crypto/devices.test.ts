import { expect, it } from "vitest";
import { readDevice } from "./devices.ts";

it("takes of a device what the homeserver tells sensibly", () => {
  const device_id = "ABCDEF";
  expect(readDevice({ device_id, display_name: null, last_seen_ts: null })).toEqual({ id: device_id });
  expect(readDevice({ device_id, display_name: " \u202EPhone", last_seen_ts: 1e300 })).toEqual({
    id: device_id,
    name: "Phone",
  });
  expect(readDevice({ device_id, last_seen_ts: 1_767_600_000_000 })).toEqual({
    id: device_id,
    lastSeenMs: 1_767_600_000_000,
  });
  expect([readDevice({ display_name: "Nameless" }), readDevice("ABCDEF"), readDevice(null)]).toEqual([
    undefined,
    undefined,
    undefined,
  ]);
});
