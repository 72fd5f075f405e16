/*
 * Checks, row by row, how a name and an id become what stands for a person: initials, a display
 * name, a picture address and one of eight colour indexes. The functions are called directly with
 * literal input, without a session or a store, so each row stands by itself.
 */
import { expect, test } from "vitest";
import { faceOf, givenName, personFace } from "./face.ts";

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
  // Neither character is white space to `trim`, so a name made of these two would show as nothing
  // unless it is treated like an empty one.
  expect(personFace("@kim:talvero.test", "\u200b\u3164")).toMatchObject({ displayName: "kim" });
  expect(personFace("@kim:talvero.test", "Kim", "https://tracker.example/x.png")).not.toHaveProperty("avatarUrl");
  expect(personFace("@kim:talvero.test", "Kim", "mxc://talvero.test/abc").avatarUrl).toBe("mxc://talvero.test/abc");
});

test.each([
  ["a name that turns round what follows", "Kim\u202e gnp", "Kim gnp"],
  ["a turn that is never taken back", "\u2067\u202bAda", "Ada"],
  ["a name that runs from right to left", "\u05d3\u05e0\u05d4 \u200f(3)", "\u05d3\u05e0\u05d4 \u200f(3)"],
  ["a name on two lines", "Kim\r\n Lee", "Kim Lee"],
  ["nothing but marks", "\u202e \u2069", undefined],
  ["no text", { name: "Kim" }, undefined],
])("%s", (_, given, shown) => {
  expect(givenName(given)).toBe(shown);
});

test("neighbouring ids take different colours of the whole palette", () => {
  // The name is the same for all sixty ids, so only the id can spread them over the indexes.
  const colours = new Set(
    Array.from({ length: 60 }, (_, index) => faceOf(`@user${index}:talvero.test`, "x").avatarIndex),
  );
  expect(colours).toEqual(new Set([0, 1, 2, 3, 4, 5, 6, 7]));
});
