/*
 * Checks how a file's save and a theme file's save and opening treat names, paths and failures.
 * Dialogues, disk and core are replaced by small functions given to FileHandling and
 * TextFileDialogs, so no real file is touched. The recorded names, paths and texts show what got
 * as far as a dialogue or a write. The outcomes show what the page would be told.
 */
import { describe, expect, it } from "vitest";
import { CoreError } from "../../shared/core-error.ts";
import { FileHandling, fileNameOf, reasonWithoutPlace } from "./file-handling.ts";
import { TextFileDialogs } from "./text-file-dialogs.ts";

const SOURCE = { kind: "RoomFile", roomId: "!a", eventId: "$e" } as const;

// Only the part after the last slash or backslash counts, so "a/b\c: d?.txt" comes down to "c:
// d?.txt" and then loses the colon and the question mark. In the long name ".gz" takes 3 of the
// 255 bytes, which leaves 252, or 126 letters of two bytes each; ".tar" belongs to the beginning
// and is cut off with it.
it.each([
  ["a/b\\c: d?.txt", "c d.txt"],
  ["name. .", "name"],
  ["...", "file"],
  ["", "file"],
  ["a\tb\n.png", "ab.png"],
  ["../../.bashrc", ".bashrc"],
  [`${"я".repeat(200)}.tar.gz`, `${"я".repeat(126)}.gz`],
])("offers %j as %j", (name, offered) => {
  expect(fileNameOf(name)).toBe(offered);
});

// The folder counts as a place too, whatever the case of its letters. For "/x.txt" and "C:\x.txt"
// the folder is only a root, which ordinary text may well contain, so there just the whole path is
// looked for.
it.each([
  ["cannot write /home/Ada/Notes", "/home/ada/notes/x.txt", true],
  ["cannot write /x.txt", "/x.txt", true],
  ["the store / is full", "/x.txt", false],
  ["no space on C:\\", "C:\\x.txt", false],
  ["no space in c:\\data", "C:\\Data\\x.txt", true],
])("holds back %j for %j: %s", (text, path, heldBack) => {
  expect(reasonWithoutPlace(text, path) !== text).toBe(heldBack);
});

describe("saving a file", () => {
  // A save of undefined falls back to the default, which succeeds; a path of undefined stands for
  // a cancelled dialogue.
  const savingTo = (path: string | undefined, save: () => Promise<void> = async () => undefined) => {
    const offered: string[] = [];
    const choose = async (name: string) => {
      offered.push(name);
      return path;
    };
    return { files: new FileHandling(choose, save), offered };
  };

  // Each message is wrong in one way. The empty list of offered names proves that the check comes
  // before the dialogue, so a malformed message never bothers the reader.
  it.each<[string, unknown]>([
    ["one field too many", { source: SOURCE, name: "a", more: 1 }],
    ["no text as the name", { source: SOURCE, name: 1 }],
    ["an empty id", { source: { kind: "TimelineRow", key: { roomId: "!a" }, itemId: "" }, name: "a" }],
    [
      "an empty thread",
      {
        source: { kind: "TimelineRow", key: { roomId: "!a", threadRootId: "" }, itemId: "1" },
        name: "a",
      },
    ],
    ["fields of another kind", { source: { ...SOURCE, key: { roomId: "!a" } }, name: "a" }],
    ["a list", [SOURCE, "a"]],
  ])("refuses %s before any dialogue", async (_, message) => {
    const { files, offered } = savingTo("/x");
    await expect(files.saveFile(message)).rejects.toThrow("a file's save came in no known shape");
    expect(offered).toEqual([]);
  });

  // A CoreError passes on its own kind and message. The message of another error isn't shown, as
  // it may name the chosen path, which it does here; a fixed reason takes its place.
  it.each<[string, string | undefined, (() => Promise<void>) | undefined, object]>([
    ["saves", "/d/x", undefined, { outcome: "Saved" }],
    ["is cancelled", undefined, undefined, { outcome: "Cancelled" }],
    ["is cancelled by an empty path", "", undefined, { outcome: "Cancelled" }],
    [
      "fails in the core",
      "/d/x",
      () => Promise.reject(new CoreError({ kind: "NotFound", message: "gone" })),
      { outcome: "Failed", kind: "NotFound", reason: "gone" },
    ],
    [
      "never reaches the core",
      "/d/x",
      () => Promise.reject(new Error("broken at /d/x")),
      { outcome: "Failed", kind: "Failed", reason: "the save did not reach the core" },
    ],
  ])("%s", async (_, path, save, outcome) => {
    expect(await savingTo(path, save).files.saveFile({ name: "a", source: SOURCE })).toEqual(outcome);
  });
});

describe("the theme file", () => {
  // A size of 13 is this helper's sign for a file whose reading fails. The error's text is the
  // path, so the test also sees that the path doesn't reach the outcome.
  const dialogsOver = (size: number, written: string[] = []) =>
    new TextFileDialogs({
      chooseSavePath: async () => "/d/theme.json",
      chooseFile: async () => "/d/theme.json",
      write: async (_, text) => void written.push(text),
      size: async () => size,
      read: async () => (size === 13 ? Promise.reject(new Error("/d/theme.json")) : "{}"),
    });

  it("opens up to 1 MB", async () => {
    // The limit itself is still allowed; one byte more is too large.
    expect(await dialogsOver(1024 * 1024).openThemeFile()).toEqual({ outcome: "Opened", text: "{}" });
    expect(await dialogsOver(1024 * 1024 + 1).openThemeFile()).toEqual({ outcome: "TooLarge" });
    const failed = { outcome: "Failed", reason: "the file could not be read" };
    expect(await dialogsOver(13).openThemeFile()).toEqual(failed);
  });

  // A name without an ending gets ".json", and one with an ending stays. If the longer name is
  // already taken, the chosen name is kept, so a file that the dialogue didn't ask about isn't
  // overwritten.
  it.each([
    ["/d/mine", [], "/d/mine.json"],
    ["/d/mine.txt", [], "/d/mine.txt"],
    ["/d/mine", ["/d/mine.json"], "/d/mine"],
  ])("saves at %s, beside %j, as %s", async (chosen, there, written) => {
    const paths: string[] = [];
    const dialogs = new TextFileDialogs({
      chooseSavePath: async () => chosen,
      chooseFile: async () => undefined,
      write: async (path) => void paths.push(path),
      // A size that can be read means that the file is there; a rejection means that it isn't.
      size: async (path) => (there.includes(path) ? 1 : Promise.reject(new Error("no file"))),
      read: async () => "",
    });
    await dialogs.saveThemeFile({ text: "{}" });
    expect(paths).toEqual([written]);
  });

  it("saves any text, the empty one too, and nothing else", async () => {
    const written: string[] = [];
    expect(await dialogsOver(0, written).saveThemeFile({ text: "" })).toEqual({ outcome: "Saved" });
    await expect(dialogsOver(0, written).saveThemeFile({ text: "", more: 1 })).rejects.toThrow("no known shape");
    // Just the first save has written, as the one with a field too many is refused before the
    // write.
    expect(written).toEqual([""]);
  });
});
