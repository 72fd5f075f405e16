/*
 * Gathers what a person's menu depends on, has the entries built from it, and hands them to the
 * shared `Menu`. The ignored people and the spaces to invite to arrive on their own time; until
 * both are there, `entries` stays undefined. Each entry's action is bound here to the host, the
 * toasts and the dialogs. Those that lead away from the card run `onLeave` first.
 */
import type { RefObject } from "react";
import type { CardAnchor } from "../../../common/controls/cards/placing.ts";
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { copyUserId } from "../../../common/controls/menus/clipboard-copy.ts";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import type { ProfileHost } from "../../../common/controls/people/profile-host.ts";
import { ignoreAfterAsking, unignoreAfterAsking } from "../../../common/controls/person-menus/ignore-actions.ts";
import { useInviteSpaces } from "../../../common/controls/person-menus/invite-spaces.ts";
import { inviteToSpace } from "../../../common/controls/person-menus/invite-to-space.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { profileMenuEntries } from "./profile-menu-entries.ts";
import { shareProfile } from "./share-profile.ts";

interface ProfileMenuProps {
  readonly host: ProfileHost;
  readonly person: PersonFace;
  readonly fullProfileShown: boolean;
  /** The button that opened the menu; it closes the menu, too. */
  readonly opener: RefObject<Element | null>;
  readonly anchor: CardAnchor;
  readonly onClose: () => void;
  /** Runs before an entry that leads away from the card on which the menu stands. */
  readonly onLeave: () => void;
}

/** What can be done about a person wherever they are met. It shows once it knows what it offers. */
export function ProfileMenu(props: ProfileMenuProps) {
  const { host, person, fullProfileShown, opener, anchor, onClose, onLeave } = props;
  const { core, readerId, system, actions } = host;
  const { userId, displayName } = person;
  const isReader = userId === readerId;
  const dialogs = useDialogLayer();
  const toast = useToast();
  const ignored = useStore(core.ignored);
  const inviteSpaces = useInviteSpaces(core, userId, isReader);
  // An empty list is truthy, so a reader who ignores nobody counts as known; only a missing list
  // counts as still being read. TypeScript narrows `ignored` and `inviteSpaces` through this
  // constant in the next line, which works because all three are `const`.
  const isReading = !ignored || inviteSpaces === "Reading";
  const facts = isReading ? undefined : { isReader, ignored: ignored.includes(userId), fullProfileShown, inviteSpaces };
  // Wraps an action so that `onLeave` is done before the action starts. Sharing, inviting and
  // copying aren't wrapped, so they leave the card as it is.
  const leaving = (run: () => void) => (): void => {
    onLeave();
    run();
  };
  const entries =
    facts &&
    profileMenuEntries(facts, {
      viewFullProfile: leaving(() => actions.openFullProfile(person)),
      // `void` drops the promise on purpose: the menu doesn't wait for the outcome, and the toast
      // is passed along to tell of it.
      shareProfile: () => void shareProfile(host, toast, userId),
      inviteToSpace: (space) => void inviteToSpace(host, toast, person, space),
      ignore: leaving(() => void ignoreAfterAsking(core, dialogs, toast, person)),
      unignore: leaving(() => void unignoreAfterAsking(core, dialogs, toast, person)),
      copyUserId: () => void copyUserId(system, toast, userId),
    });
  return <Menu {...{ entries, anchor, opener, onClose }} label={displayName} width="Menu" />;
}
