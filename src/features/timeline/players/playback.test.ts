/*
 * Tests the store, the times and the waveform's bars without a browser. Fetches wait until the
 * test answers them, and fake players and URLs write into one list, so that the order of pausing,
 * stopping and releasing can be compared.
 */
import { expect, test, vi } from "vitest";
import type { ObjectUrls } from "../../../common/core/object-urls.ts";
import { CLOSED, type TimelineState } from "../../../common/core/timeline/timeline-state.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import { PlaybackStore, type Player } from "./playback-store.ts";
import { playbackTimes } from "./playback-times.ts";
import { waveformBars } from "./waveform.ts";

const open = (roomId: string): TimelineState => ({ kind: "Opening", roomId });
const request = { key: { roomId: "!a" }, itemId: "item" };

/** Notes in which order players stop and URLs are released. */
function playbackIn(room: TimelineState) {
  const done: string[] = [];
  const urls: ObjectUrls = { create: () => "blob:1", revoke: (url) => done.push(`revoke ${url}`) };
  // Fetches still under way, oldest first.
  const answers: ((bytes: Uint8Array) => void)[] = [];
  const timelineMedia = vi.fn(() => new Promise<Uint8Array<ArrayBuffer>>((resolve) => answers.push(resolve as never)));
  const rooms = new ValueStore(room);
  const playback = new PlaybackStore({ timelineMedia }, rooms, urls);
  const player = (name: string): Player => ({
    pause: () => done.push(`pause ${name}`),
    stop: () => done.push(`stop ${name}`),
  });
  return { playback, rooms, done, player, timelineMedia, answer: () => answers.shift()?.(new Uint8Array(1)) };
}

test("a file is fetched once, when it is played, and let go of with its room, after the players", async () => {
  const { playback, rooms, done, player, timelineMedia, answer } = playbackIn(open("!a"));
  const end = playback.start();
  const file = playback.file(request);
  // Even a listener fetches nothing; `load` alone asks the core.
  file.subscribe(() => {});
  expect(timelineMedia).not.toHaveBeenCalled();
  playback.load(file);
  // This is the same file, still loading, so the second call returns early.
  playback.load(playback.file(request));
  expect(timelineMedia).toHaveBeenCalledTimes(1);
  answer();
  await vi.waitFor(() => expect(file.snapshot()).toBe("blob:1"));
  playback.add(player("one"));

  // A new state object with the same room: ids are compared, so nothing stops.
  rooms.set({ kind: "Opening", roomId: "!a" });
  expect(done).toEqual([]);
  rooms.set(open("!b"));
  expect(done).toEqual(["stop one", "revoke blob:1"]);

  // What was on its way when its room was left makes no URL.
  const late = playback.file(request);
  playback.load(late);
  rooms.set(CLOSED);
  answer();
  // A timer runs after the waiting promise callbacks, so the late answer has been dealt with by
  // then.
  await new Promise((resolve) => setTimeout(resolve));
  expect(late.state.kind).toBe("Unasked");
  end();
});

test("one plays at a time, and the pause of the one before takes nothing from the next", () => {
  const { playback, done, player } = playbackIn(open("!a"));
  const [first, second] = [player("first"), player("second")];
  playback.add(first);
  const removeSecond = playback.add(second);
  playback.started(first);
  // Starting twice must not make a player pause itself.
  playback.started(first);
  playback.started(second);
  // A pause can be heard after the next player has begun. The second must still count as playing,
  // or the next line would not pause it.
  playback.paused(first);
  playback.started(first);
  expect(done).toEqual(["pause first", "pause second"]);
  playback.started(second);
  // Removal also forgets it as the one playing, so the first then starts without another pause in
  // the list.
  removeSecond();
  playback.started(first);
  expect(done).toEqual(["pause first", "pause second", "pause first"]);
});

// Parts of a second are dropped: 59,999 ms reads 0:59. A place below zero reads 0:00.
test.each([
  [0, undefined, "-:-- / -:--"],
  [12_000, undefined, "0:12 / -:--"],
  [59_999, 750_000, "0:59 / 12:30"],
  [-1, 3_729_000, "0:00 / 1:02:09"],
])("%s ms of %s read %s", (position, length, text) => {
  expect(playbackTimes(position, length)).toBe(text);
});

test("the bars of a voice message are the loudest of their part, and silence has bars too", () => {
  // Eighty samples make two for each of 40 bars, and the louder, 512, gives 0.5.
  const ramp = Array.from({ length: 80 }, (_, index) => (index % 2) * 512);
  expect(new Set(waveformBars(ramp))).toEqual(new Set([0.5]));
  // Two samples spread over twenty bars each; 2048 is held to 1 and -5 raised to 0.1.
  expect(waveformBars([2048, -5]).map((bar, index) => bar === (index < 20 ? 1 : 0.1))).not.toContain(false);
  expect(waveformBars([])).toEqual(Array(40).fill(0.1));
});
