/*
 * Checks how an edit typed over "Hello" is told apart as closing, deleting or saving; "Hello \n"
 * trims to the original, so it closes.
 */
import { expect, test } from "vitest";
import { editSaveKind } from "./edit-save-kind.ts";

const media = { kind: "Image", filename: "roof.jpg" } as const;

test.each([
  ["only its white space is another", {}, "Hello \n", "Close"],
  ["its text is another", {}, "Hello you ", "Save"],
  ["it is emptied", {}, "  ", "AskDelete"],
  ["a picture's caption is emptied", { media }, "", "Save"],
])("when %s", (_, item, typed, kind) => {
  expect(editSaveKind(item, "Hello", typed)).toBe(kind);
});
