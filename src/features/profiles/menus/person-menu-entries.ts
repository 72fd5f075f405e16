/*
 * Turns what is known of a person into the entries of their menu. It reads nothing and runs no
 * action itself: the facts decide which entries exist, and the actions are only attached to them.
 * The entries are built in groups, and `withLines` joins the groups into one list with lines
 * between them.
 */
import { copyUserIdEntry } from "../../../common/controls/menus/clipboard-copy.ts";
import { type MenuEntry, type MenuItem, menuItem, submenuItem } from "../../../common/controls/menus/menu-entries.ts";
import { withLines } from "../../../common/controls/menus/menu-groups.ts";
import { ignoreEntries } from "../../../common/controls/person-menus/ignore-actions.ts";
import { inviteEntries, type OfferedSpace } from "../../../common/controls/person-menus/invite-to-space.ts";
import { offersRole, rolesMenuEntries } from "../../../common/controls/person-menus/roles.ts";
import { type Moderation, mayBan, mayKick } from "../../../common/controls/person-menus/use-person-moderation.ts";
import type { RoleChoice, Verification } from "../../../shared/core-port/people.ts";

/** What the menu of a person in a room knows of them. */
export interface PersonFacts {
  readonly isReader: boolean;
  readonly displayName: string;
  readonly ignored: boolean;
  readonly verification: Verification;
  readonly inviteSpaces: readonly OfferedSpace[];
  /** None where it could not be read. */
  readonly moderation: Moderation | undefined;
}

/**
 * One function for each thing that the menu can do. None takes the person, so whoever builds these
 * must bind them to the same person as the facts.
 */
export interface PersonMenuActions {
  readonly profile: () => void;
  readonly mention: () => void;
  readonly message: () => void;
  readonly inviteToServer: (space: OfferedSpace) => void;
  readonly ignore: () => void;
  readonly unignore: () => void;
  readonly verify: () => void;
  readonly withdrawVerification: () => void;
  readonly pickRole: (choice: RoleChoice) => void;
  readonly openModView: () => void;
  readonly kick: () => void;
  readonly ban: () => void;
  readonly copyUserId: () => void;
}

export function personMenuEntries(facts: PersonFacts, actions: PersonMenuActions): readonly MenuEntry[] {
  // If `moderation` is missing, Roles and the moderation entries drop out and the rest of the menu
  // still stands.
  const { isReader, moderation } = facts;
  const message = menuItem("Message", "Message", actions.message);
  // The order here is the order on screen. A group may be empty and then leaves no line behind: a
  // stranger whom the reader has no rights over gets Profile, Mention, Message, a line, Ignore,
  // Verify, a line, Copy User ID.
  return withLines([
    [
      menuItem("Profile", "Profile", actions.profile),
      menuItem("Mention", "Mention", actions.mention),
      ...(isReader ? [] : [message]),
    ],
    [
      ...inviteEntries("Invite to Server", facts.inviteSpaces, actions.inviteToServer),
      ...ignoreEntries(facts, actions),
      ...verificationEntries(facts, actions),
    ],
    moderation && offersRole(moderation.permissions)
      ? [submenuItem("Roles", "Roles", rolesMenuEntries(moderation.permissions, actions.pickRole))]
      : [],
    moderation ? moderationEntries(facts.displayName, moderation, actions) : [],
    [copyUserIdEntry(actions.copyUserId)],
  ]);
}

/** Whoever is verified needs nothing; whose identity changed since can only be let go of first. */
function verificationEntries({ isReader, verification }: PersonFacts, actions: PersonMenuActions): readonly MenuItem[] {
  // The reader is ruled out first, so their own state of verification never matters.
  if (isReader || verification === "Verified") return [];
  // Every state other than "Verified" and "Changed" ends in Verify, so a state added to the type
  // later would get it as well.
  return verification === "Changed"
    ? [menuItem("WithdrawVerification", "Withdraw verification", actions.withdrawVerification)]
    : [menuItem("Verify", "Verify", actions.verify)];
}

/**
 * Each entry has its own test, so any mix can occur. A plain `canKick` is not enough for Kick:
 * `mayKick` also refuses when the reader does not outrank the person. Mod View asks for
 * `moderates` alone.
 */
function moderationEntries(name: string, { rights }: Moderation, actions: PersonMenuActions): readonly MenuItem[] {
  return [
    ...(rights.moderates ? [menuItem("OpenInModView", "Open in Mod View", actions.openModView)] : []),
    ...(mayKick(rights) ? [menuItem("Kick", `Kick ${name}`, actions.kick, { danger: true })] : []),
    ...(mayBan(rights) ? [menuItem("Ban", `Ban ${name}`, actions.ban, { danger: true })] : []),
  ];
}
