/*
 * Checks whose presence is followed on both sides of the limit of 50 members.
 */
import { expect, test } from "vitest";
import { member } from "../../testing/records.ts";
import { memberListScope } from "./use-member-scope.ts";

test.each([
  [1, 0],
  [50, 49],
  [51, 0],
])("of %i members the presence of %i is followed", (count, followed) => {
  // The first person is the reader, who counts towards the limit but is not followed: 50 members
  // give 49.
  const members = Array.from({ length: count }, (_, index) => member(`Person ${index}`, { isReader: index === 0 }));
  const groups = [
    { role: "Admin", members: members.slice(0, 1) },
    { role: "Member", members: members.slice(1) },
  ] as const;
  const scope = memberListScope({ isDirect: false, groups });
  expect(scope).toEqual(members.slice(1, 1 + followed).map(({ userId }) => userId));
});
