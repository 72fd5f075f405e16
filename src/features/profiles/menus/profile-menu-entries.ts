/*
 * Turns what is known of a person into the rows of a menu, as plain data in the order in which
 * they show. The facts decide which rows there are, and the actions are what the rows run. The
 * caller must know all the facts beforehand, since nothing here waits for them.
 */
import { copyUserIdEntry } from "../../../common/controls/menus/clipboard-copy.ts";
import { type MenuEntry, menuItem } from "../../../common/controls/menus/menu-entries.ts";
import { ignoreEntries } from "../../../common/controls/person-menus/ignore-actions.ts";
import { inviteEntries, type OfferedSpace } from "../../../common/controls/person-menus/invite-to-space.ts";

/** What the menu of a person's profile knows of them. */
interface ProfileFacts {
  readonly isReader: boolean;
  readonly ignored: boolean;
  /** The menu stands on the full profile, which it can't open then. */
  readonly fullProfileShown: boolean;
  readonly inviteSpaces: readonly OfferedSpace[];
}

interface ProfileMenuActions {
  readonly viewFullProfile: () => void;
  readonly shareProfile: () => void;
  readonly inviteToSpace: (space: OfferedSpace) => void;
  readonly ignore: () => void;
  readonly unignore: () => void;
  readonly copyUserId: () => void;
}

export function profileMenuEntries(facts: ProfileFacts, actions: ProfileMenuActions): readonly MenuEntry[] {
  // With `fullProfileShown` true the first spread adds nothing, so the list begins with Share
  // Profile. The separator and the copy entry close the list whatever the facts are.
  return [
    ...(facts.fullProfileShown ? [] : [menuItem("ViewFullProfile", "View Full Profile", actions.viewFullProfile)]),
    menuItem("ShareProfile", "Share Profile", actions.shareProfile),
    ...inviteEntries("Invite to Space", facts.inviteSpaces, actions.inviteToSpace),
    ...ignoreEntries(facts, actions),
    { kind: "Separator", key: "BeforeCopy" },
    copyUserIdEntry(actions.copyUserId),
  ];
}
