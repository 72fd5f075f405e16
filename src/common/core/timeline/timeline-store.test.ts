/*
 * Drives a `TimelineStore` through its public methods and checks the states it shows, with a fake
 * core in the port's place. The store asks that fake to follow rows, and the test hands batches or
 * an end to the recorded callbacks itself, so it picks the moment at which an answer comes, even a
 * late one for a following already cancelled. Rows take effect at once, while jumps and pages pass
 * through promises and must be waited for before the state is read. Core and store are made anew
 * before each test; the sample rows and keys are shared and stay unchanged.
 */
import { beforeEach, expect, test, vi } from "vitest";
import { CoreError } from "../../../shared/core-error.ts";
import type { Account } from "../../../shared/core-port/account.ts";
import type { EventId } from "../../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../../shared/core-port/messages.ts";
import type { RoomUnread } from "../../../shared/core-port/rooms.ts";
import type { ListDiff } from "../../../shared/list-diff.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import { message, person, row } from "../../../testing/records.ts";
import type { Core, TimelineFollower } from "../core.ts";
import { ValueStore } from "../value-store.ts";
import { RecentRooms } from "./recent-rooms.ts";
import type { OpenTimeline } from "./timeline-state.ts";
import { TimelineStore } from "./timeline-store.ts";

/**
 * One call of `followTimeline`: the store's own `rows` and `ended` callbacks beside what was asked
 * for. `around` is undefined for a live timeline.
 */
interface Following extends TimelineFollower {
  readonly key: TimelineKey;
  readonly around: EventId | undefined;
  isCancelled: boolean;
}

/** A core whose followings the test feeds, called at once where the port would wait. */
class Timelines {
  /**
   * Oldest first. A cancelled following stays in the list, so its length counts how often the
   * store has started rows anew.
   */
  readonly followings: Following[] = [];
  readonly followTimeline: Core["followTimeline"] = (key, follower, around) => {
    const following = { ...follower, key, around, isCancelled: false };
    this.followings.push(following);
    // Stopping merely sets the mark; the callbacks can still be called. So the store itself has to
    // drop what comes of a following it has left.
    return () => {
      following.isCancelled = true;
    };
  };
  /**
   * One entry for each time the store follows what waits in a room. A thread adds none.
   */
  readonly unread: { readonly tell: (unread: RoomUnread) => void; isCancelled: boolean }[] = [];
  readonly followRoomUnread: Core["followRoomUnread"] = (_, tell) => {
    const following = { tell, isCancelled: false };
    this.unread.push(following);
    return () => {
      following.isCancelled = true;
    };
  };
  /**
   * False says that older rows remain, so the paging goes back to `Idle`; true would make it
   * `StartReached`.
   */
  readonly paginateBackwards = vi.fn(async () => false);
  /**
   * True says that the newest row is reached, the opposite default to the one for older pages.
   */
  readonly paginateForwards = vi.fn(async () => true);
  readonly markRead = vi.fn(async () => {});
  /**
   * Even resolved at once, this lets `jumpTo` go on only in a later microtask. A test therefore
   * awaits `followed` before it feeds the new following.
   */
  readonly loadAround = vi.fn(async () => {});

  /** The following that came last. */
  get latest(): Following {
    const following = this.followings.at(-1);
    if (!following) throw new Error("nothing is followed");
    return following;
  }
}

const items = ["a", "b", "c"].map((body) => message(person("Ada"), body));
const reset = (...values: MessageItem[]): ListDiff<MessageItem>[] => [{ kind: "Reset", values }];
const gone = new CoreError({ kind: "Failed", message: "gone" });
const ROOM = { roomId: "!a" };
const THREAD = { roomId: "!a", threadRootId: "$t" };

let core: Timelines;
let store: TimelineStore;
// The cast goes through `unknown` because the fake has just a part of the core's methods,
// `newestSeen` not among them.
beforeEach(() => {
  core = new Timelines();
  store = new TimelineStore(core as unknown as Core);
});

const waiting = (eventId: EventId): RoomUnread => ({ start: { eventId, timestampMs: 1, count: 2 } });
/**
 * Throws in any state but `Open`, so a test that reads rows too early fails with the state's name.
 */
const open = (): OpenTimeline => {
  const state = store.snapshot();
  if (state.kind !== "Open") throw new Error(`the timeline is ${state.kind}`);
  return state;
};
/** Waits until the timeline is opened around the event. */
const followed = (eventId: EventId): Promise<void> => vi.waitFor(() => expect(core.latest.around).toBe(eventId));
/**
 * The row texts in order as one string: rows b and c give "bc".
 */
const bodies = (): string =>
  open()
    .rows.map(({ body }) => body)
    .join("");

test("opening follows the rows anew, with a key of no empty field, and drops what still comes of the old ones", () => {
  store.open({ roomId: "!a", threadRootId: undefined as unknown as string });
  const first = core.latest;
  expect(Object.keys(first.key)).toEqual(["roomId"]);
  first.rows(reset(...items));
  // A later batch applies to the rows on show: a, b, c without its first is "bc".
  first.rows([{ kind: "PopFront" }]);
  expect(bodies()).toBe("bc");
  store.open(ROOM);
  expect([first.isCancelled, store.snapshot()]).toEqual([true, { kind: "Opening", roomId: "!a" }]);
  // `open` has moved the store's opening number on, so neither these rows nor the end after them
  // may change the state.
  first.rows(reset(...items));
  first.ended(gone);
  expect(store.snapshot().kind).toBe("Opening");
  // Even an empty first batch opens the timeline; a room without rows must not stay `Opening`.
  core.latest.rows([]);
  expect(open().rows).toEqual([]);
});

test("a batch that doesn't fit leaves the rows, and the first one still counts as the first", () => {
  store.open(ROOM);
  // The error leaves before the batch is counted, so the `Append` that follows still starts the
  // rows from nothing.
  expect(() => core.latest.rows([{ kind: "PopBack" }])).toThrow(RangeError);
  core.latest.rows([{ kind: "Append", values: items }]);
  const before = open();
  // `Clear` alone would fit, and the `Remove` after it finds no row. The state is set after the
  // whole batch is applied, so it stays the same object.
  expect(() => core.latest.rows([{ kind: "Clear" }, { kind: "Remove", index: 0 }])).toThrow(RangeError);
  expect(store.snapshot()).toBe(before);
});

test("a jump keeps the old rows until its own come, and starts them from nothing", async () => {
  store.open(ROOM);
  core.latest.rows(reset(...items));
  const unread = waiting("$u");
  core.unread[0]?.tell(unread);
  const jump = store.jumpTo("$x");
  await followed("$x");
  expect(bodies()).toBe("abc");
  // Applied to the old rows this would give "abcb"; as the first batch of a new following it gives
  // "b".
  core.latest.rows([{ kind: "PushBack", value: items[1] as MessageItem }]);
  expect(await jump).toBe("Shown");
  expect(open()).toMatchObject({ around: { eventId: "$x", newer: { kind: "Idle" } }, paging: { kind: "Idle" } });
  // A jump stays in the same room, so what waits there is kept and not followed a second time.
  expect([bodies(), open().unread, core.unread.length]).toEqual(["b", unread, 1]);
  store.jumpToPresent();
  core.latest.rows(reset(...items));
  expect([bodies(), "around" in open()]).toEqual(["abc", false]);
  const followings = core.followings.length;
  // The timeline is live by now, so there is nothing to go back from and no new following starts.
  store.jumpToPresent();
  expect(core.followings).toHaveLength(followings);
});

test("whoever writes on while a room opens where they had left it finds it at its newest rows", () => {
  store.open(ROOM, { eventId: "$far-above", leftAtMs: 0 });
  store.jumpToPresent();
  // The first call opened the room again without a place, so this one finds none and changes
  // nothing: two followings in all.
  store.jumpToPresent();
  core.latest.rows(reset(...items));
  expect([core.latest.around, bodies()]).toEqual([undefined, "abc"]);
  expect(core.followings.map(({ isCancelled }) => isCancelled)).toEqual([true, false]);
});

test("a jump that fails goes back to what was shown before the first of several", async () => {
  store.open(ROOM);
  // No rows have come yet, so there is no open timeline to jump from, and the core isn't asked.
  expect(await store.jumpTo("$early")).toBe("Dropped");
  core.latest.rows(reset(...items));
  const around = store.jumpTo("$x");
  await followed("$x");
  core.latest.rows(reset(...items.slice(1)));
  await around;
  const second = store.jumpTo("$y");
  await followed("$y");
  // The rows of `$y` have not come, so the state is still the one around `$x`. That is what this
  // jump falls back to, not `$y`.
  const third = store.jumpTo("$z");
  await followed("$z");
  expect(await second).toBe("Dropped");
  // An end before the first rows makes the store follow `$x` again. The rows "bc" stay on show
  // until that following brings its own.
  core.latest.ended(gone);
  expect(await third).toBe("NotLoaded");
  expect([core.latest.around, bodies()]).toEqual(["$x", "bc"]);
  core.latest.rows(reset(...items));
  expect([open().around?.eventId, bodies()]).toEqual(["$x", "abc"]);
});

test("while the homeserver is asked for a message to jump to, the rows go on, and whoever writes meanwhile stays", async () => {
  // The resolvers of the waiting `loadAround` calls, in the order of the jumps, so that a test can
  // answer them in any order.
  const loads: (() => void)[] = [];
  core.loadAround.mockImplementation(() => new Promise((resolve) => loads.push(resolve)));
  store.open(ROOM);
  const live = core.latest;
  live.rows(reset(...items.slice(0, 2)));
  const jump = store.jumpTo("$x");
  live.rows([{ kind: "PushBack", value: items[2] as MessageItem }]);
  expect(bodies()).toBe("abc");
  // The timeline is live, so no rows start anew; this just moves the jump number on, and the
  // answer below comes too late.
  store.jumpToPresent();
  loads[0]?.();
  expect([await jump, core.latest]).toEqual(["Dropped", live]);

  // An older page may bring the message sooner.
  const paged = store.jumpTo(items[0]?.eventId as EventId);
  loads[1]?.();
  expect([await paged, core.latest]).toEqual(["Shown", live]);

  // The rejection takes the place of the implementation for one call and adds nothing to `loads`,
  // so the next two jumps have the indexes 2 and 3.
  core.loadAround.mockRejectedValueOnce(gone);
  expect([await store.jumpTo("$x"), core.latest]).toEqual(["NotLoaded", live]);

  // Of two jumps the later one counts, whichever message comes first.
  const [early, late] = [store.jumpTo("$early"), store.jumpTo("$late")];
  loads[2]?.();
  expect([await early, core.latest]).toEqual(["Dropped", live]);
  loads[3]?.();
  await followed("$late");
  // The jump has its following but no rows yet; leaving the timeline must settle its promise, or
  // the caller would wait forever.
  store.close();
  expect(await late).toBe("Dropped");
});

test("a thread whose rows end plainly is followed again after the present message and before the next", async () => {
  store.open(THREAD);
  const first = core.latest;
  first.rows(reset(...items));
  // Real port messages show the timing: microtasks queued in one message's handler run before the
  // next message is handled.
  const { port1, port2 } = new MessageChannel();
  const order: string[] = [];
  const done = new Promise<void>((resolve) => {
    port2.onmessage = ({ data }) => {
      if (data === "end") {
        first.ended();
        order.push(`in the message: ${core.followings.length}`);
      } else {
        order.push(`in the next: ${core.followings.length}`);
        resolve();
      }
    };
  });
  port1.postMessage("end");
  port1.postMessage("next");
  await done;
  port1.close();
  expect(order).toEqual(["in the message: 1", "in the next: 2"]);
  expect(bodies()).toBe("abc");
  // This following ends before its first rows, so the thread fails instead of being followed
  // again, which could otherwise go on without end.
  core.latest.ended();
  expect(store.snapshot()).toEqual({ kind: "Failed", ...THREAD });
  expect([await store.jumpTo("$x"), await store.markRead(), core.unread.length]).toEqual(["Dropped", false, 0]);
});

test("a room whose rows end fails, however they end, and can be opened again", () => {
  // Unlike a thread's, a room's plain end without an error is a failure too.
  for (const error of [undefined, gone]) {
    store.open(ROOM);
    core.latest.rows(reset(...items));
    core.latest.ended(error);
    expect(store.snapshot()).toEqual({ kind: "Failed", ...ROOM });
  }
  store.openAgain();
  expect(store.snapshot().kind).toBe("Opening");
  store.openAgain();
  // Two from the loop and one from the first `openAgain`; the second found the timeline `Opening`
  // and did nothing.
  expect(core.followings).toHaveLength(3);
  const changed = vi.fn();
  store.subscribe(changed);
  store.close();
  store.close();
  expect([changed.mock.calls.length, core.latest.isCancelled]).toEqual([1, true]);
});

test("what waits in a room is followed while that is open, and is there with its first rows", () => {
  store.open(ROOM);
  store.open(ROOM);
  expect(core.unread.map(({ isCancelled }) => isCancelled)).toEqual([true, false]);
  // Told while the timeline is still `Opening`, so the store has to hold it until the first rows
  // make an open state.
  core.unread[1]?.tell(waiting("$new"));
  core.latest.rows(reset(...items));
  expect(open().unread?.start?.eventId).toBe("$new");
  store.close();
  expect(core.unread[1]?.isCancelled).toBe(true);
});

test("a failed page is asked again by a scroll only, and an answer for rows left behind is dropped", async () => {
  store.open(ROOM);
  core.latest.rows([]);
  core.paginateBackwards.mockRejectedValueOnce(gone);
  store.askOlderPage("Layout");
  store.askOlderPage("Scroll");
  // The rejection has been handled by now, but `Failed` is shown only after a pause of a second,
  // so the paging still reads `Loading`.
  await new Promise(setImmediate);
  // Nor by every turn of the wheel.
  store.askOlderPage("Scroll");
  expect([open().paging.kind, core.paginateBackwards.mock.calls.length]).toEqual(["Loading", 1]);
  await vi.waitFor(() => expect(open().paging.kind).toBe("Failed"));
  store.askOlderPage("Layout");
  expect(core.paginateBackwards).toHaveBeenCalledTimes(1);
  core.paginateBackwards.mockResolvedValueOnce(true);
  store.askOlderPage("Scroll");
  await vi.waitFor(() => expect(open().paging.kind).toBe("StartReached"));
  store.askOlderPage("Scroll");
  store.askNewerPage("Scroll");
  expect([core.paginateBackwards.mock.calls, core.paginateForwards.mock.calls]).toEqual([
    [
      [ROOM, 20],
      [ROOM, 20],
    ],
    [],
  ]);

  const jump = store.jumpTo("$x");
  await followed("$x");
  core.latest.rows([]);
  await jump;
  store.askNewerPage("Layout");
  await vi.waitFor(() => expect(open().around?.newer.kind).toBe("NewestReached"));
  // The answer would make the paging `StartReached`, but the room is opened anew before it comes,
  // so `Idle` below shows that it was dropped.
  core.paginateBackwards.mockResolvedValueOnce(true);
  store.askOlderPage("Scroll");
  store.open(ROOM);
  core.latest.rows([]);
  await new Promise(setImmediate);
  expect(open().paging.kind).toBe("Idle");
});

test("newer pages are asked of a live timeline that ends in a gap, and again when another gap follows", async () => {
  const gap: ListDiff<MessageItem> = { kind: "PushBack", value: row("Hidden") };
  store.open(ROOM);
  core.latest.rows([...reset(...items), gap]);
  for (const pages of [1, 2]) {
    store.askNewerPage("Scroll");
    // The gap row has no event of its own, so the past is set around the last row that has one, c.
    await vi.waitFor(() =>
      expect(open().around).toEqual({ eventId: items[2]?.eventId, newer: { kind: "NewestReached" } }),
    );
    core.latest.rows([{ kind: "PopBack" }]);
    store.askNewerPage("Scroll");
    expect(core.paginateForwards).toHaveBeenCalledTimes(pages);
    // With `NewestReached` and a gap at the end again, the next round starts the newer paging
    // afresh around the same event.
    core.latest.rows([gap]);
  }
});

test("whoever pages so far back that the newest rows go is in the past, and is back with a message of their own", async () => {
  store.open(ROOM);
  core.latest.rows(reset(...items));
  core.paginateBackwards.mockResolvedValue(true);
  store.askOlderPage("Scroll");
  // This comes while the older page is `Loading`, which is when a gap at the end puts the timeline
  // in the past. The last event left is b.
  core.latest.rows([{ kind: "PopBack" }, { kind: "PushBack", value: row("Hidden") }]);
  expect(open().around).toEqual({ eventId: items[1]?.eventId, newer: { kind: "Idle" } });
  await vi.waitFor(() => expect(open().paging.kind).toBe("StartReached"));
  core.latest.rows([{ kind: "PushBack", value: items[2] as MessageItem }]);
  // The first event is still a, so the reached start holds; once a is popped below, it no longer
  // does.
  expect(open().paging.kind).toBe("StartReached");
  // On the way down the oldest rows go, and can be asked for again.
  core.latest.rows([{ kind: "PopFront" }]);
  expect(open().paging.kind).toBe("Idle");

  const newer = Promise.withResolvers<boolean>();
  core.paginateForwards.mockReturnValue(newer.promise);
  store.askNewerPage("Scroll");
  core.latest.rows(reset(message(person("Ada"), "mine", { isOwn: true, isLocalEcho: true })));
  expect(open().around).toBeUndefined();
  // The rows were reset within the same following, so the opening number is unchanged and doesn't
  // drop this answer. The check that the timeline is still in the past has to.
  newer.resolve(true);
  await new Promise(setImmediate);
  expect(open().around, "once a page comes that was asked for in the past").toBeUndefined();
});

test("a room shows the end that it was left with until its rows come, but nothing of an earlier visit", async () => {
  const nobody = new ValueStore<Account>({ kind: "Restoring" });
  store = new TimelineStore(core as unknown as Core, new RecentRooms(nobody));
  const opensWith = () => {
    store.open(ROOM);
    const state = store.snapshot();
    core.latest.rows(reset(...items));
    // Gives undefined when nothing stands in for the rows, and false if the state is not
    // `Opening`, so `toBeUndefined` checks both.
    return state.kind === "Opening" && state.left?.rows;
  };
  expect(opensWith()).toBeUndefined();
  store.close();
  expect(opensWith()).toEqual(items);
  void store.jumpTo("$old");
  await followed("$old");
  core.latest.rows(reset(...items));
  // Closed in the past, the room has its kept end forgotten, not replaced by the rows around
  // `$old`.
  store.close();
  expect(opensWith()).toBeUndefined();
});

test("a thread is loaded back to a reply, as far as it goes, and no further once its reader has left", async () => {
  store.open(THREAD);
  const { latest } = core;
  latest.rows(reset(...items.slice(2)));
  const older = [...items.slice(0, 2)].reverse();
  // Hands out one older row a page, b and then a, and tells with the last that the start is
  // reached.
  core.paginateBackwards.mockImplementation(async () => {
    const value = older.shift();
    if (value) latest.rows([{ kind: "PushFront", value }]);
    return older.length === 0;
  });
  expect(await store.loadBackTo(items[1]?.eventId as EventId)).toBe(true);
  expect([bodies(), core.paginateBackwards.mock.calls.length]).toEqual(["bc", 1]);
  // One page brings a and reaches the start, which ends the loop. True means that the reader is
  // still there, not that the event was found.
  expect(await store.loadBackTo("$nowhere")).toBe(true);
  expect([bodies(), core.paginateBackwards.mock.calls.length]).toEqual(["abc", 2]);
  // The first round asks even though the start is reached; closing meanwhile moves the jump number
  // on, hence false.
  const late = store.loadBackTo("$nowhere");
  store.close();
  expect(await late).toBe(false);
});
