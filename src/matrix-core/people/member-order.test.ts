/*
 * Orders a hand-made list of members and compares the ids that come out, group by group, so both
 * the grouping by role and the sorting inside a group show in one result.
 */
import { expect, test } from "vitest";
import type { Role } from "../../shared/core-port/people.ts";
import { member } from "../../testing/records.ts";
import { inOrder } from "./member-order.ts";

test("members stand by their roles, then by their names, and those of one name always in the same order", () => {
  const roles: Readonly<Record<string, Role>> = { "@zoe": "Admin", "@bo": "Moderator" };
  const members = [
    member("Émile", { userId: "@e" }),
    member("bo", { userId: "@bo" }),
    member("Zoe", { userId: "@zoe" }),
    member("Dana", { userId: "@2" }),
    member("Dana", { userId: "@1" }),
    member("Finn 10", { userId: "@f10" }),
    member("Finn 9", { userId: "@f9" }),
  ];
  const groups = inOrder(members, (userId) => roles[userId] ?? "Member");
  expect(groups.map(({ role, members }) => [role, ...members.map(({ userId }) => userId)])).toEqual([
    ["Admin", "@zoe"],
    ["Moderator", "@bo"],
    ["Member", "@1", "@2", "@e", "@f9", "@f10"],
  ]);
});
