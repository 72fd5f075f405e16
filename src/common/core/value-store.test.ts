/*
 * Drives the stores and their list of subscribers with a hand-made source: its counters show when
 * it is opened and closed, and its last receiver lets a test push a value as the source would. The
 * expectations cover how long a source is followed, who hears a change, and what a store holds
 * once its last reader has gone.
 */
import { expect, test, vi } from "vitest";
import { PresenceStore } from "./presence-store.ts";
import type { Source } from "./readable-store.ts";
import { StreamedStore } from "./streamed-store.ts";
import { Subscribers } from "./subscribers.ts";
import { ValueStore } from "./value-store.ts";

/** A source that counts, and keeps its last receiver. */
function countedSource<Item>() {
  // Opening the source replaces receive, so tests call it through counts; a copy taken before the
  // first subscription would stay this empty function.
  const counts = { opened: 0, closed: 0, receive: (_: Item) => {} };
  const source: Source<Item> = (receive) => {
    counts.opened += 1;
    counts.receive = receive;
    return () => {
      // Counted without a guard, so that closing twice would show as 2.
      counts.closed += 1;
    };
  };
  return { counts, source };
}

test("a source is followed from the first reader to the last, each entry removed by its own remover", () => {
  const { counts, source } = countedSource<number>();
  const closed = vi.fn();
  const subscribers = new Subscribers(source, () => {}, closed);
  const listener = vi.fn();
  // The same function is added twice and must count as two entries, so one notification calls it
  // twice.
  const [first, second] = [subscribers.add(listener), subscribers.add(listener)];
  subscribers.notify();
  expect(listener).toHaveBeenCalledTimes(2);
  first();
  // The repeated call must do nothing. If it took the other entry away, the source would close
  // here and the counts would be 1, 1, 1 instead of 1, 0, 0.
  first();
  expect([counts.opened, counts.closed, closed.mock.calls.length]).toEqual([1, 0, 0]);
  second();
  second();
  expect([counts.opened, counts.closed, closed.mock.calls.length]).toEqual([1, 1, 1]);
  subscribers.add(listener);
  expect(counts.opened).toBe(2);
});

test("a change reaches those who listened when it came", () => {
  const subscribers = new Subscribers();
  const heard: string[] = [];
  subscribers.add(() => {
    heard.push("first");
    // Declared further down, which works because this listener first runs at notify, when the
    // constant has its value.
    removeSecond();
    subscribers.add(() => heard.push("late"));
  });
  const removeSecond = subscribers.add(() => heard.push("second"));
  subscribers.notify();
  // Removed during the round, the second listener still hears it; added during the round, the late
  // one does not.
  expect(heard).toEqual(["first", "second"]);
});

test("a value store tells of another object, not of the same one, and keeps its value unread", () => {
  const { counts, source } = countedSource<{ a: number }>();
  const value = { a: 1 };
  const store = new ValueStore(value, source);
  const changed = vi.fn();
  const remove = store.subscribe(changed);
  store.set(value);
  expect(changed).not.toHaveBeenCalled();
  // Equal in content but another object, and the store compares by identity, so this one is told.
  counts.receive({ a: 1 });
  expect(changed).toHaveBeenCalledTimes(1);
  remove();
  expect(store.snapshot()).toEqual({ a: 1 });
});

test("a streamed store and the presence of people are empty again once nobody reads them", () => {
  const { counts, source } = countedSource<string>();
  const streamed = new StreamedStore(source);
  const remove = streamed.subscribe(() => {});
  counts.receive("now");
  expect(streamed.snapshot()).toBe("now");
  remove();
  expect(streamed.snapshot()).toBeUndefined();

  const people = new PresenceStore(() => undefined);
  for (const [userId, state] of [
    ["@a:b", "Online"],
    ["@c:d", "Idle"],
    ["@a:b", "Offline"],
  ] as const) {
    const before = people.snapshot();
    people.receive({ userId, state });
    // A view compares snapshots by identity, so a change made inside the same object would not be
    // drawn.
    expect(people.snapshot()).not.toBe(before);
  }
  expect([...people.snapshot().values()].map(({ state }) => state)).toEqual(["Offline", "Idle"]);
});
