/*
 * Checks the role helpers on hand-made permissions: the name of a role, whether the line, a change
 * and a removal are offered, the order of the menu, and the sentence that describes a change. The
 * expected flags follow from the held role and the list of choices alone.
 */
import { expect, test } from "vitest";
import type { PersonPermissions, RoleChoice, RoleLevel } from "../../../shared/core-port/people.ts";
import { person } from "../../../testing/records.ts";
import { changeText } from "./moderating.ts";
import { memberChoiceOf, offersRole, roleLineHolds, roleName, rolesMenuEntries } from "./roles.ts";

/**
 * `lowers` marks a choice that takes something away; the last test sees it become the second half
 * of the sentence.
 */
const member: RoleChoice = { role: "Member", lowers: true };
const moderator: RoleChoice = { role: "Moderator", lowers: false };
const permissions = (role: RoleLevel, choices: readonly RoleChoice[]): PersonPermissions => ({
  ...{ role, choices, allowed: [] },
});

// Member as the only choice offers a plain member nothing new, so the line goes. At level 50
// `role` is undefined, which differs from Member: the line stands, and the Member choice makes the
// level removable.
test.each<[string, PersonPermissions, { name: string; line: boolean; change: boolean; removable: boolean }]>([
  [
    "a member whom nobody here can promote",
    permissions({ role: "Member" }, [member]),
    { name: "Member", line: false, change: false, removable: false },
  ],
  [
    "a member who can be promoted",
    permissions({ role: "Member" }, [member, moderator]),
    { name: "Member", line: true, change: true, removable: false },
  ],
  [
    "an admin above the reader",
    permissions({ role: "Admin" }, []),
    { name: "Admin", line: true, change: false, removable: false },
  ],
  [
    "a level of its own",
    permissions({ level: 50 }, [member, moderator]),
    { name: "Custom (50)", line: true, change: true, removable: true },
  ],
  ["an unknown level", permissions({}, []), { name: "Custom", line: true, change: false, removable: false }],
])("%s", (_, held, { name, line, change, removable }) => {
  expect(roleName(held.role)).toBe(name);
  expect([roleLineHolds(held), offersRole(held), memberChoiceOf(held) !== undefined]).toEqual([
    line,
    change,
    removable,
  ]);
});

test("the roles stand from the highest down, and picking the held one changes nothing", () => {
  const picked: RoleChoice[] = [];
  const entries = rolesMenuEntries(permissions({ role: "Moderator" }, [member, moderator]), (choice) =>
    picked.push(choice),
  );
  // The choices were given lowest first, so this order shows that the menu reverses them.
  expect(entries.map(({ label, checkBox }) => [label, checkBox])).toEqual([
    ["Moderator", "Checked"],
    ["Member", "Unchecked"],
  ]);
  // Both items are run: the held Moderator returns without picking, so only Member arrives.
  for (const { action } of entries) if (action.kind === "Run") action.run({ shift: false });
  expect(picked).toEqual([member]);
});

test("the reader is warned of what a role takes away, of their own most of all", () => {
  const ada = person("Ada");
  const text = (choice: RoleChoice, readerId: string) => changeText({ person: ada, choice, readerId });
  expect(text(moderator, "@kim:talvero.test")).toBe("Ada will be a Moderator in this room.");
  expect(text(member, "@kim:talvero.test")).toBe(
    "Ada will be a Member in this room and lose what their role allows above it.",
  );
  // With the person's own id as the reader's, the sentence speaks to `You`.
  expect(text({ role: "Admin", lowers: false }, ada.userId)).toMatch(/^You will be an Admin in this room. You cannot/);
});
