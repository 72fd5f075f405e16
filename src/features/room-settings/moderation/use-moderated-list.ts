/*
 * Reads a room's invited or banned people and offers the matching action on each. The rows are
 * never edited here after an action: the count of moderation writes is part of what the read
 * depends on, so a write leads to a new read, and so does the homeserver's return. A failed read
 * becomes a state with a sentence for the reader.
 */
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import { moderateAfterAsking, revokeAfterAsking } from "../../../common/controls/person-menus/moderating.ts";
import { moderationWrites } from "../../../common/controls/person-menus/moderation-writes.ts";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import { useRead } from "../../../common/controls/use-read.ts";
import { useReturns } from "../../../common/controls/use-returns.ts";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { ModeratedPerson } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/room-settings/moderation/use-moderated-list");

export type ListKind = "Invites" | "Bans";
type ListNames = "account" | "invitedMembers" | "bannedMembers" | "revokeInvitation" | "kick" | "ban" | "unban";
export type ListCore = Pick<Core, ListNames>;

/** The people who are invited to a room, or banned from it. */
type ModeratedList =
  | { readonly kind: "Reading" }
  | { readonly kind: "Failed"; readonly problem: string }
  | {
      readonly kind: "Read";
      readonly entries: readonly ModeratedPerson[];
      /** Revokes the person's invitation or lifts their ban, once the reader has confirmed it. */
      readonly act: (entry: ModeratedPerson) => void;
    };

/** Never fails: gives what the reader is told then. */
async function readList(
  core: ListCore,
  roomId: RoomId,
  kind: ListKind,
): Promise<readonly ModeratedPerson[] | { readonly problem: string }> {
  try {
    // The await has to stay inside the try: a promise returned as it is would reject past the
    // catch.
    return await (kind === "Invites" ? core.invitedMembers(roomId) : core.bannedMembers(roomId));
  } catch (error) {
    logger.warn("a room's moderated list could not be read", { roomId, kind, error });
    return { problem: `The list could not be read: ${reasonOf(error)}.` };
  }
}

export function useModeratedList(core: ListCore, roomId: RoomId, kind: ListKind): ModeratedList {
  const dialogs = useDialogLayer();
  const toast = useToast();
  // Also one that was on its way when its page was left, and this one opened.
  const writes = useStore(moderationWrites);
  const returns = useReturns(core.account);
  // A change in either number changes the sum and has the list read again, as when 2 + 1 becomes 3
  // + 1.
  const answer = useRead(core, [roomId, kind], readList, writes + returns);

  // Must come before the next check, as "in" throws on a string.
  if (answer === "Reading") return { kind: "Reading" };
  if ("problem" in answer) return { kind: "Failed", problem: answer.problem };
  return {
    kind: "Read",
    entries: answer,
    // Nothing is awaited here. The dialogs and toasts handed over are where the reader confirms
    // and is told the outcome.
    act: ({ person }) =>
      void (kind === "Invites"
        ? revokeAfterAsking(core, dialogs, toast, roomId, person)
        : moderateAfterAsking(core, dialogs, toast, roomId, "Unban", person)),
  };
}
