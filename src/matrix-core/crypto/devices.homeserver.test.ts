/*
 * Renames and signs out a second device of one account against a real homeserver, through a proxy
 * that can drop or replace answers. The steps share that device and build on each other: each
 * failure leaves it in place for the next step, and the last one removes it.
 */
import { expect, inject, onTestFinished, test } from "vitest";
import { newAccount, type Registration } from "../../testing/homeserver.ts";
import { openHomeserverProxy } from "../../testing/homeserver-proxy.ts";
import { plainSession } from "../../testing/plain-session.ts";
import type { CryptoLink } from "./crypto-link.ts";
import { deviceOperations } from "./devices.ts";

test("a device is named and signed out although the homeserver's answer is lost, and not where it wasn't", async () => {
  const proxy = await openHomeserverProxy(inject("homeserver"));
  onTestFinished(() => proxy.close());
  const kim = await newAccount(proxy.address, "kim");
  const identifier = { type: "m.id.user", user: kim.userId };
  const { password } = kim;
  const other = await kim.call<Registration>("POST", "/login", { type: "m.login.password", identifier, password });
  const session = plainSession(kim);
  onTestFinished(session.close);
  const { renameDevice, signOutDevice } = deviceOperations(session.context, {} as CryptoLink, "Password");
  // The homeserver carries the rename out and just its answer is dropped, so the promise resolves
  // because the device list already shows the new name.
  proxy.intercept((method, path) => (method === "PUT" && path.includes("/devices/") ? "Lost" : undefined));
  await renameDevice(other.device_id, "Old laptop");
  // The proxy answers in the homeserver's place, the name stays "Old laptop", and the look at the
  // list has to let the error through.
  proxy.intercept((method) => (method === "PUT" ? { status: 502, body: "bad gateway" } : undefined));
  await expect(renameDevice(other.device_id, "Phone")).rejects.toMatchObject({ kind: "Server" });

  /** The first request only asks for the password. */
  const failSecond = (how: "Lost" | { status: number; body: string }): void => {
    // Starts at 0 with every call of failSecond, so the request without a password passes and the
    // one that carries it is hit.
    let asked = 0;
    proxy.intercept((_, path) => {
      if (path.endsWith("/delete_devices")) asked += 1;
      return asked === 2 && path.endsWith("/delete_devices") ? how : undefined;
    });
  };
  failSecond({ status: 502, body: "bad gateway" });
  await expect(signOutDevice(other.device_id, password)).rejects.toMatchObject({ kind: "Server" });
  failSecond("Lost");
  await signOutDevice(other.device_id, password);
  expect(await kim.call("GET", "/devices")).toMatchObject({ devices: [{ device_id: kim.deviceId }] });
});
