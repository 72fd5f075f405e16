/*
 * Gathers the facts about a person from several reads, binds the actions to that person and the
 * place where they were met, and hands both to `personMenuEntries`. Until the last read is in,
 * `Menu` gets no entries and does not show, so the reader never sees half a menu. The reads begin
 * together when the component mounts. The actions either go to the host or start a helper that is
 * not waited for.
 */
import type { TargetBox } from "../../../common/controls/cards/placing.ts";
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { copyUserId } from "../../../common/controls/menus/clipboard-copy.ts";
import { Menu } from "../../../common/controls/menus/menu.tsx";
import type { ProfileHost, WindowPoint } from "../../../common/controls/people/profile-host.ts";
import { ignoreAfterAsking, unignoreAfterAsking } from "../../../common/controls/person-menus/ignore-actions.ts";
import { useInviteSpaces } from "../../../common/controls/person-menus/invite-spaces.ts";
import { inviteToSpace } from "../../../common/controls/person-menus/invite-to-space.ts";
import { changeRoleAfterAsking, moderateAfterAsking } from "../../../common/controls/person-menus/moderating.ts";
import { openDirectMessage } from "../../../common/controls/person-menus/open-direct-message.ts";
import { usePersonModeration } from "../../../common/controls/person-menus/use-person-moderation.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import { type PersonMenuActions, personMenuEntries } from "./person-menu-entries.ts";
import { usePersonVerification } from "./use-person-verification.ts";

interface PersonMenuProps {
  readonly host: ProfileHost;
  readonly person: PersonFace;
  /** The room or thread where the reader met them. */
  readonly metIn: TimelineKey;
  /**
   * Where the menu itself is anchored, apart from `target`, which only the card uses.
   */
  readonly point: WindowPoint;
  /** The box of what was pressed, beside which the person's card opens. */
  readonly target: TargetBox;
  readonly onClose: () => void;
}

/** Everything that can be done about a person in a room. It shows once it knows what it offers. */
export function PersonMenu({ host, person, metIn, point, target, onClose }: PersonMenuProps) {
  const { core, readerId } = host;
  const { userId, displayName } = person;
  const { roomId } = metIn;
  // Decided by id and not by name, as two people may share a display name.
  const isReader = userId === readerId;
  const ignored = useStore(core.ignored);
  const inviteSpaces = useInviteSpaces(core, userId, isReader);
  const moderation = usePersonModeration(core, roomId, userId);
  const verification = usePersonVerification(core, userId, roomId);
  // Called on every render, even before the facts are known, because hooks must run in the same
  // order each time.
  const actions = usePersonMenuActions(host, person, metIn, target);
  // An empty list of ignored people counts as known, since only a missing one is falsy. A
  // `moderation` that is undefined is a finished read without a result, so it does not hold the
  // menu back.
  const isReading = !ignored || inviteSpaces === "Reading" || moderation === "Reading" || verification === "Reading";
  // TypeScript carries the checks in `isReading` over to this choice: in the second branch
  // `ignored` is a list and no fact can be "Reading". Another fact that has to be read needs its
  // check up there too.
  const facts = isReading
    ? undefined
    : { isReader, displayName, ignored: ignored.includes(userId), verification, inviteSpaces, moderation };
  return (
    <Menu
      entries={facts && personMenuEntries(facts, actions)}
      anchor={{ kind: "Point", ...point }}
      label={displayName}
      width="Menu"
      onClose={onClose}
    />
  );
}

/**
 * A hook and not a plain function, since it takes the dialogue layer and the toasts from hooks of
 * its own.
 */
function usePersonMenuActions(
  host: ProfileHost,
  person: PersonFace,
  metIn: TimelineKey,
  target: TargetBox,
): PersonMenuActions {
  const { core, readerId, system, stores, actions } = host;
  const { userId, displayName } = person;
  const { roomId } = metIn;
  const dialogs = useDialogLayer();
  const toast = useToast();
  return {
    // Uses the pressed box and not the pointer's place, so the card stands beside what was pressed
    // even though the menu opened at the pointer.
    profile: () => actions.openCard(person, roomId, target),
    // Spreads the whole key instead of just `roomId`, so that a mention asked for in a thread
    // keeps its thread.
    mention: () => stores.mentions.ask({ ...metIn, userId, displayName }),
    message: () => void openDirectMessage(host, toast, person),
    inviteToServer: (space) => void inviteToSpace(host, toast, person, space),
    // Gets the dialogue layer as well as the toasts, as this helper asks the reader before it
    // acts.
    ignore: () => void ignoreAfterAsking(core, dialogs, toast, person),
    unignore: () => void unignoreAfterAsking(core, dialogs, toast, person),
    verify: () => actions.verifyPerson(person),
    withdrawVerification: () => actions.withdrawVerification(person),
    pickRole: (choice) => void changeRoleAfterAsking(core, dialogs, toast, { roomId, person, choice, readerId }),
    openModView: () => actions.openModView(person, roomId),
    // Kick and Ban share one helper and differ only in the word passed. It puts its question
    // first, and a cancelled question sends nothing to the core.
    kick: () => void moderateAfterAsking(core, dialogs, toast, roomId, "Kick", person),
    ban: () => void moderateAfterAsking(core, dialogs, toast, roomId, "Ban", person),
    // Copies the id and not the name, through the host's `system`.
    copyUserId: () => void copyUserId(system, toast, userId),
  };
}
