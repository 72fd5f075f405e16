/*
 * Checks what a face is made of: the initials with the id held fixed, the colour with the name
 * held fixed.
 */
import { expect, test } from "vitest";
import { faceOf, personFace } from "./face.ts";

// "???" has no letter, so its first sign stands in. The bracket of "(away) Kim" counts as a word,
// since only one at the end is dropped.
test.each([
  ["Ada Lovelace", "AL"],
  ["ada", "A"],
  ["Jean Luc von Berg", "JB"],
  ["#general", "G"],
  ["(away) Kim", "AK"],
  ["Ada Lovelace (Telegram)", "AL"],
  ["Ada [Signal]", "A"],
  ["👩‍🚀 crew", "👩‍🚀C"],
  ["ß", "SS"],
  ["e\u0301lise", "E\u0301"],
  ["", ""],
  ["???", "?"],
])("the initials of %j are %j", (name, initials) => {
  expect(faceOf("@a:b", name).initials).toBe(initials);
});

test("a person without a name goes by their id, and only a Matrix picture is taken", () => {
  expect(personFace("@kim:talvero.test", "  ", "https://tracker.example/x.png")).toMatchObject({ displayName: "kim" });
  expect(personFace("@kim:talvero.test", "\u200b\u3164")).toMatchObject({ displayName: "kim" });
  expect(personFace("@kim:talvero.test", "Kim", "https://tracker.example/x.png")).not.toHaveProperty("avatarUrl");
  expect(personFace("@kim:talvero.test", "Kim", "mxc://talvero.test/abc").avatarUrl).toBe("mxc://talvero.test/abc");
});

test("neighbouring ids take different colours of the whole palette", () => {
  const colours = new Set(
    Array.from({ length: 60 }, (_, index) => faceOf(`@user${index}:talvero.test`, "x").avatarIndex),
  );
  // Equal sets mean that sixty ids miss none of the eight colours, and that no index falls
  // outside.
  expect(colours).toEqual(new Set([0, 1, 2, 3, 4, 5, 6, 7]));
});
