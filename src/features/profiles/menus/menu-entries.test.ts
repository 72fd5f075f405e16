/*
 * Checks which entries the two person menus offer, and in what order, by comparing labels alone.
 * Each case lays a few changed facts over a plain stranger, builds the menu and turns it into a
 * list of strings, where "-" stands for whatever is not an item. No page is drawn and no entry is
 * pressed.
 */
import { expect, test } from "vitest";
import type { MenuEntry } from "../../../common/controls/menus/menu-entries.ts";
import type { Moderation } from "../../../common/controls/person-menus/use-person-moderation.ts";
import { space } from "../../../testing/records.ts";
import { type PersonFacts, type PersonMenuActions, personMenuEntries } from "./person-menu-entries.ts";
import { profileMenuEntries } from "./profile-menu-entries.ts";

/**
 * Whatever action is read from it is a function that does nothing, so none has to be listed.
 * Spreading it copies nothing, as the object behind it has no keys of its own.
 */
const actions = new Proxy({} as PersonMenuActions, { get: () => () => {} });
/**
 * The Roles submenu is expected by its label too, so it must count as an "Item".
 */
const labels = (entries: readonly MenuEntry[]) => entries.map((entry) => (entry.kind === "Item" ? entry.label : "-"));

const stranger: PersonFacts = {
  isReader: false,
  displayName: "Kofi",
  ignored: false,
  verification: "NotVerified",
  inviteSpaces: [],
  moderation: undefined,
};
/**
 * With no role to choose and no right held, neither Roles nor the moderation group may appear, nor
 * a doubled line where they would stand.
 */
const nobody: Moderation = {
  rights: { canKick: false, canBan: false, outranks: false, moderates: false },
  permissions: { role: { role: "Member" }, choices: [], allowed: [] },
};
const rights = { canKick: true, canBan: true, outranks: true, moderates: true };
/**
 * A single choice is enough for the Roles entry to be offered.
 */
const promotion = { role: { role: "Member" }, choices: [{ role: "Moderator", lowers: false }], allowed: [] } as const;

// In the case of equals `canKick` and `canBan` stay true and only `outranks` turns false: Kick and
// Ban go, while Open in Mod View stays, as it rests on `moderates`.
test.each<[string, Partial<PersonFacts>, readonly string[]]>([
  [
    "without any right the menu has no empty groups",
    { moderation: nobody },
    ["Profile", "Mention", "Message", "-", "Ignore", "Verify", "-", "Copy User ID"],
  ],
  [
    "a moderator may give roles and remove whom they stand above",
    { moderation: { rights, permissions: promotion }, ignored: true, verification: "Verified" },
    [
      ...["Profile", "Mention", "Message", "-", "Unignore", "-", "Roles", "-"],
      ...["Open in Mod View", "Kick Kofi", "Ban Kofi", "-", "Copy User ID"],
    ],
  ],
  [
    "the right to kick is none over equals",
    { moderation: { ...nobody, rights: { ...rights, outranks: false } }, verification: "Changed" },
    [
      ...["Profile", "Mention", "Message", "-", "Ignore", "Withdraw verification", "-"],
      ...["Open in Mod View", "-", "Copy User ID"],
    ],
  ],
  [
    "nobody writes to, ignores or verifies themselves",
    { isReader: true, moderation: nobody },
    ["Profile", "Mention", "-", "Copy User ID"],
  ],
])("%s", (_, facts, expected) => {
  // The case's facts are spread last, so they win over the stranger's.
  expect(labels(personMenuEntries({ ...stranger, ...facts }, actions))).toEqual(expected);
});

test("the profile's menu does not lead to the full profile that it stands on", () => {
  // One space to invite to is needed here, or the expected Invite to Space would have no reason to
  // appear.
  const facts = { isReader: false, ignored: false, fullProfileShown: true, inviteSpaces: [space("Garden")] };
  const inProfile = labels(
    profileMenuEntries(facts, { ...actions, viewFullProfile() {}, shareProfile() {}, inviteToSpace() {} }),
  );
  expect(inProfile).toEqual(["Share Profile", "Invite to Space", "Ignore", "-", "Copy User ID"]);
});
