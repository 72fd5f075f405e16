/*
 * Checks how picked files become sendable ones and how a sending's outcome falls back on its
 * tiles. Stub readers stand in for the browser's decoders, so the cases hang on file names and
 * kinds alone. The first tests follow a file from reading to metadata, and the last one feeds
 * stopped sendings to resultOf.
 */
import { describe, expect, test } from "vitest";
import type { StagedTile } from "../../../common/core/timeline/staged-files-store.ts";
import { type FileReaders, readFile } from "./file-reading.ts";
import { readingOf } from "./media-reading.ts";
import { resultOf } from "./use-file-sending.ts";

/** Reads pictures whose names hold no "broken". */
const readers: FileReaders = {
  picture: async (content) => ((content as File).name.includes("broken") ? undefined : { width: 4, height: 3 }),
  // Giving nothing for a video lets film.mp4 show that an unreadable one still goes, merely
  // without a duration.
  playable: async (_, kind) => (kind === "Sound" ? { durationMs: 1500 } : undefined),
};

describe("reading files", () => {
  test("takes what can't be read as it is", async () => {
    const files = [
      new File(["1"], "first.png", { type: "image/png" }),
      new File(["2"], "broken.png", { type: "image/png" }),
      new File(["3"], "song.ogg", { type: "audio/ogg" }),
      new File(["4"], "film.mp4", { type: "video/mp4" }),
      new File(["5"], "notes"),
    ];
    // The first file is checked apart from the others because it alone comes back with a picture,
    // the very File that was read.
    const [first, ...others] = await Promise.all(files.map((file) => readFile(file, readers)));
    const bytes = (content: string) => new TextEncoder().encode(content);
    expect(first).toEqual({
      file: { bytes: bytes("1"), name: "first.png", mimeType: "image/png", width: 4, height: 3 },
      picture: files[0],
    });
    expect(others).toEqual([
      { file: { bytes: bytes("2"), name: "broken.png", mimeType: "image/png" } },
      { file: { bytes: bytes("3"), name: "song.ogg", mimeType: "audio/ogg", durationMs: 1500 } },
      { file: { bytes: bytes("4"), name: "film.mp4", mimeType: "video/mp4" } },
      { file: { bytes: bytes("5"), name: "notes", mimeType: "" } },
    ]);
  });

  test("tells a stream's missing length and a sound's missing size", () => {
    expect(readingOf({ duration: 1.2345, videoWidth: 640, videoHeight: 480 })).toEqual({
      durationMs: 1235,
      width: 640,
      height: 480,
    });
    // One zero side drops both, so the width of 640 is left out as well.
    expect(readingOf({ duration: Number.POSITIVE_INFINITY, videoWidth: 640, videoHeight: 0 })).toEqual({});
  });
});

// Each row holds the stopping place, the ids gone and the refusals. Place -1 counts as 0, so
// nothing went and tile 1 is refused; 5 counts as 2, past the last tile, so both went and none is
// refused.
test.each([
  [-1, [], [[1, { kind: "NotSent" }]]],
  [1, [1], [[2, { kind: "NotSent" }]]],
  [5, [1, 2], []],
])("a sending that stopped at place %i", (index, gone, refusals) => {
  const tiles: StagedTile[] = [1, 2].map((id) => ({
    id,
    name: "",
    file: Promise.resolve({ bytes: new Uint8Array(), name: "", mimeType: "" }),
  }));
  const result = resultOf({ kind: "Stopped", index, error: { kind: "Failed", message: "" } }, tiles);
  expect([result.gone.map(({ id }) => id), [...result.refusals]]).toEqual([gone, refusals]);
});
