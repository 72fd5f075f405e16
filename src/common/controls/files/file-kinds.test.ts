/*
 * Pins down how a file's kind is chosen when its name and its media type disagree, or when one of
 * them says nothing.
 */
import { expect, test } from "vitest";
import { fileKindOf } from "./file-kinds.ts";

// "notes." has an empty extension, so its type decides; "constructor" must not match an inherited
// object property.
test.each([
  ["Report.PDF", "image/png", "Pdf"],
  ["archive.tar.gz", undefined, "Archive"],
  ["drawing.svg", undefined, "Picture"],
  ["notes", "text/plain", "Text"],
  ["notes.", "text/plain", "Text"],
  ["notes", undefined, "Other"],
  ["table", "text/csv", "Spreadsheet"],
  ["drawing", "image/svg+xml", "Code"],
  ["letter", "application/vnd.openxmlformats-officedocument.wordprocessingml.document+xml", "Document"],
  ["blob", "application/octet-stream", "Other"],
  ["odd.constructor", undefined, "Other"],
] as const)("%s of type %s is of the kind %s", (name, mimeType, kind) => {
  expect(fileKindOf(name, mimeType)).toBe(kind);
});
