import { expect, test, vi } from "vitest";
import { ValueStore } from "../../../common/core/value-store.ts";
import type { Account } from "../../../shared/core-port/account.ts";
import { pairedCore } from "../../../testing/paired-core.ts";
import { PresenceLink } from "./presence-link.ts";
import { WindowNeedLink } from "./window-need-link.ts";

const pair = pairedCore();

/** Something that tells its listeners when the test says so. */
function signal<Value>() {
  const listeners = new Set<(value: Value) => void>();
  return {
    follow(listener: (value: Value) => void) {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
    tell(value: Value) {
      for (const listener of listeners) listener(value);
    },
  };
}

test("a session that begins is told of an idling reader and a hidden window, and then of each change", async () => {
  const { core, host } = pair;
  host.answers("setIdle", undefined).refuses("setPresencePaused", "Failed");
  const [idle, visible] = [signal<boolean>(), signal<void>()];
  let isHidden = true;
  const visibility = { isHidden: () => isHidden, onChange: visible.follow };
  const link = new PresenceLink({ onIdle: idle.follow }, core, visibility);
  idle.tell(true);
  visible.tell();
  expect(host.requests).toEqual([]);
  await pair.signIn("@ada:home");
  await host.asked("setPresencePaused");
  idle.tell(false);
  isHidden = false;
  visible.tell();
  await host.asked("setPresencePaused", 2);
  expect([host.sent("setIdle"), host.sent("setPresencePaused")]).toEqual([
    [[true], [false]],
    [[true], [false]],
  ]);
  await vi.waitFor(() => expect(pair.logged).toHaveLength(2));
  link.close();
  await vi.waitFor(() => expect(host.follows("account")).toEqual([]));
});

test("the window is needed each time the reader comes to have to sign in", () => {
  const account = new ValueStore<Account>({ kind: "Restoring" });
  const needWindow = vi.fn();
  const link = new WindowNeedLink({ needWindow }, account);
  const userId = "@ada:home";
  const times = [
    { kind: "SignedOut" },
    { kind: "SigningIn", step: "Password" },
    { kind: "SignedIn", userId, sync: "Running" },
    { kind: "SoftLoggedOut", userId, way: "Password" },
  ].map((next) => {
    account.set(next as Account);
    return needWindow.mock.calls.length;
  });
  expect(times).toEqual([1, 1, 1, 2]);
  link.close();
});
