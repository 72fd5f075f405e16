/*
 * Checks that empty groups are dropped before lines are numbered: three groups remain, at 0, 1 and
 * 2, which gives `line1` and `line2`.
 */
import { expect, test } from "vitest";
import type { MenuItem } from "./menu-entries.ts";
import { withLines } from "./menu-groups.ts";

const item = (key: string): MenuItem => ({ kind: "Item", key, label: key, action: { kind: "Run", run: () => {} } });

test("lines stand between groups only, and an empty group has no line of its own", () => {
  const keys = withLines([[], [item("a"), item("b")], [], [item("c")], [item("d")], []]).map(({ key }) => key);
  expect(keys).toEqual(["a", "b", "line1", "c", "line2", "d"]);
});
