/*
 * Drives a `VerificationStore` by hand: each stream the store opens is recorded in `streams`, and
 * the tests call `stage` and `ended` on those records as a core would. Both ways of opening push
 * to the one array, so an index is the order of opening within a test. What the store then shows
 * is read through `shown`, and whether it let a stream go through `isCancelled`.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { CoreError } from "../../../shared/core-error.ts";
import type { Account } from "../../../shared/core-port/account.ts";
import type { Core, StageFollower } from "../core.ts";
import { ValueStore } from "../value-store.ts";
import { VerificationStore } from "./verification-store.ts";

interface Stream extends StageFollower {
  isCancelled: boolean;
}

const busyError = new CoreError({ kind: "Busy", message: "one runs" });
const ada = { userId: "@ada:home", displayName: "Ada" };
const eve = { userId: "@eve:home" };
const signedIn = (userId: string): Account => ({ kind: "SignedIn", userId, sync: "Running" });

let streams: Stream[];
let account: ValueStore<Account>;
let store: VerificationStore;
beforeEach(() => {
  streams = [];
  account = new ValueStore(signedIn("@me:home"));
  const open = (_: unknown, follower: StageFollower) => {
    // The spread takes over the store's own callbacks. Cancelling only sets the flag, so a test
    // can still speak through a cancelled stream and see that the store ignores it.
    const stream = { ...follower, isCancelled: false };
    streams.push(stream);
    return () => {
      stream.isCancelled = true;
    };
  };
  // The cast hides that only these three members exist: a test that calls `confirm` or `withdraw`
  // needs more of the core here.
  store = new VerificationStore({ account, followVerification: open, verifyPerson: open } as unknown as Core);
});

const stream = (index: number): Stream => streams[index] as Stream;
const shown = (): string => {
  const state = store.snapshot();
  const stage = "stage" in state ? ` ${state.stage.kind}` : "";
  return "subject" in state ? `${state.kind}${stage} ${state.subject.kind}` : state.kind;
};

test("a verification runs to its end, which stays in view until it is dismissed", () => {
  store.start({ kind: "Request" });
  expect(shown()).toBe("Starting ThisDevice");
  stream(0).stage({ kind: "Ready" });
  // Dismissing takes away only an ended or refused verification, so the running one stays.
  store.dismiss();
  expect(shown()).toBe("Running Ready ThisDevice");
  stream(0).stage({ kind: "Cancelled", reason: "they differ" });
  // A plain end after a final stage leaves that stage in view, and `cancel` finds nothing under
  // way.
  stream(0).ended();
  store.cancel();
  expect(shown()).toBe("Ended Cancelled ThisDevice");
  store.dismiss();
  expect([shown(), stream(0).isCancelled]).toEqual(["Idle", false]);
  store.start({ kind: "Request" });
  stream(1).stage({ kind: "Ready" });
  // Without a final stage before it, the same plain end goes straight to idle.
  stream(1).ended();
  expect(shown()).toBe("Idle");
});

test("a person asked beside a running verification changes nothing while the core is busy", () => {
  const busy = vi.fn();
  store.start({ kind: "Request" });
  stream(0).stage({ kind: "Ready" });
  store.verifyPerson(ada, busy);
  expect(shown()).toBe("Running Ready ThisDevice");
  // The refusal reaches only the ask that waits beside, so stream 0 is still followed and its next
  // stage shows.
  stream(1).ended(busyError);
  stream(0).stage({ kind: "Confirmed" });
  expect([busy.mock.calls.length, stream(0).isCancelled, shown()]).toEqual([1, false, "Running Confirmed ThisDevice"]);
});

test("the first other answer makes the person's verification the one on show", () => {
  const busy = vi.fn();
  store.start({ kind: "Request" });
  store.verifyPerson(ada, busy);
  // A second ask replaces the first one, not the verification on show.
  store.verifyPerson(eve, busy);
  expect([stream(1).isCancelled, stream(0).isCancelled]).toEqual([true, false]);
  stream(1).stage({ kind: "Ready" });
  expect(shown()).toBe("Starting ThisDevice");
  // Any stage counts as an answer: it cancels stream 0, whose later "Ready" is dropped.
  stream(2).stage({ kind: "Requested" });
  stream(0).stage({ kind: "Ready" });
  expect([stream(0).isCancelled, shown()]).toEqual([true, "Running Requested Person"]);
  store.cancel();
  expect([stream(2).isCancelled, shown(), busy.mock.calls.length]).toEqual([true, "Idle", 0]);
});

test("a person refused as busy while nothing runs puts back what stood before", () => {
  store.start({ kind: "Request" });
  stream(0).stage({ kind: "Done" });
  stream(0).ended();
  const busy = vi.fn();
  store.verifyPerson(ada, busy);
  expect(store.snapshot()).toMatchObject({ kind: "Starting", start: { kind: "Request" }, subject: { person: ada } });
  // Nothing was under way, so Ada's ask was already on show as "Starting"; the refusal restores
  // the state saved before it.
  stream(1).ended(busyError);
  expect([shown(), busy.mock.calls.length]).toEqual(["Ended Done ThisDevice", 1]);
  store.start({ kind: "Request" });
  // `start` passes no `busy` callback, so the same error is shown as a refusal.
  stream(2).ended(busyError);
  expect(shown()).toBe("Refused ThisDevice");
});

test("another user's sign-in and the page's end call the verification off", () => {
  store.start({ kind: "Request" });
  // A new account object with the same user id must not interrupt the verification.
  account.set({ ...signedIn("@me:home") });
  expect(shown()).toBe("Starting ThisDevice");
  account.set(signedIn("@other:home"));
  stream(0).stage({ kind: "Ready" });
  expect([stream(0).isCancelled, shown()]).toEqual([true, "Idle"]);
  store.start({ kind: "Request" });
  store.close();
  expect([stream(1).isCancelled, shown()]).toEqual([true, "Idle"]);
});
