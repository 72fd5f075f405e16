import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { KEY_PAUSE_MS } from "../../common/core/key-pause.ts";
import type { DirectoryPage, DirectoryRoom } from "../../shared/core-port/rooms.ts";
import { ExploreDirectory } from "./explore-directory.ts";

const listed = (roomId: string): DirectoryRoom => ({
  ...{ roomId, isSpace: false, isJoined: false, joinedCount: 2, avatarIndex: 0, initials: "R" },
});

// The fake clock has to be in place before a directory starts a pause.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/** A started directory whose reads the test answers. */
function reading() {
  const reads: { readonly asked: readonly (string | undefined)[]; readonly answer: (page: DirectoryPage) => void }[] =
    [];
  const directory = new ExploreDirectory({
    // A promise runs its function at once, so a read is on record as soon as it is asked.
    searchDirectory: (...asked) => new Promise((answer) => reads.push({ asked, answer })),
  });
  // This makes the first read, index 0, with no words and no page.
  directory.start();
  const answer = async (index: number, page: DirectoryPage): Promise<void> => {
    reads[index]?.answer(page);
    // Moves no time, but lets the code that waits on the answer run before the test goes on.
    await vi.advanceTimersByTimeAsync(0);
  };
  return { directory, answer, asked: () => reads.map((read) => read.asked) };
}

test("letters without a rest make one search, and none once Explore has closed", () => {
  const { directory, asked } = reading();
  for (const typed of ["s", "se", " sea "]) {
    directory.search(typed);
    // Stops one millisecond short, so each new word restarts the pause before it ends.
    vi.advanceTimersByTime(KEY_PAUSE_MS - 1);
  }
  expect(asked()).toHaveLength(1);
  // The last millisecond completes the rest after " sea ", which is asked for without its blanks.
  vi.advanceTimersByTime(1);
  expect(asked()).toEqual([
    [undefined, undefined],
    ["sea", undefined],
  ]);
  directory.search("seal");
  directory.close();
  vi.advanceTimersByTime(KEY_PAUSE_MS);
  expect(asked()).toHaveLength(2);
});

test("a room that comes again is shown once, and a page that leads to itself is the last one", async () => {
  const { directory, answer, asked } = reading();
  await answer(0, { rooms: [listed("!a"), listed("!b")], next: "2" });
  directory.readNext();
  // The first call has already marked the next page as being read, so this one asks nothing.
  directory.readNext();
  await answer(1, { rooms: [listed("!b"), listed("!c"), listed("!c")], next: "2" });
  expect(directory.snapshot().rooms.map(({ roomId }) => roomId)).toEqual(["!a", "!b", "!c"]);
  // The page asked for with "2" named "2" as its follower, so there is no third read.
  directory.readNext();
  expect(asked()).toEqual([
    [undefined, undefined],
    [undefined, "2"],
  ]);
});
