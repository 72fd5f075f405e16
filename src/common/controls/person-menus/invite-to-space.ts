import type { PersonFace } from "../../../shared/core-port/people.ts";
import type { SpaceSummary } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../../core/core.ts";
import { type MenuItem, menuItem, submenuItem } from "../menus/menu-entries.ts";
import { nameInSentence } from "../name-in-sentence.ts";
import { type ProblemLines, problemLineOf, SERVER_PROBLEMS, withReason } from "../problem-lines.ts";
import type { ShowToast } from "../toasts/use-toast.ts";

const logger = new Logger("common/controls/person-menus/invite-to-space");

/** A space as an offer to invite somebody to it names it. */
export type OfferedSpace = Pick<SpaceSummary, "spaceId" | "displayName">;

const INVITE_PROBLEMS: ProblemLines = {
  ...SERVER_PROBLEMS,
  OtherServer: "Their server doesn't answer yours. Try again later.",
  Forbidden: withReason("The homeserver refused the invitation"),
  NotAllowed: "The homeserver refused the invitation.",
  NotFound: "The room is no longer known to this device.",
};

/** What the reader is told of a person who could not be invited. */
export function inviteProblemOf(name: string, error: unknown, place?: string): string {
  const invited = place === undefined ? "invited" : `invited to ${nameInSentence(place)}`;
  return `${nameInSentence(name)} could not be ${invited}. ${problemLineOf(INVITE_PROBLEMS, error) ?? "The log holds the details."}`;
}

/** Invites a person to a space and tells the reader how it went. Never fails. */
export async function inviteToSpace(
  { core }: { readonly core: Pick<Core, "invite"> },
  toast: ShowToast,
  { userId, displayName }: Pick<PersonFace, "userId" | "displayName">,
  space: OfferedSpace,
): Promise<void> {
  try {
    await core.invite(space.spaceId, userId);
    toast({
      kind: "Result",
      text: `${nameInSentence(displayName)} was invited to ${nameInSentence(space.displayName)}.`,
    });
  } catch (error) {
    logger.warn("a person could not be invited to a space", { spaceId: space.spaceId, error });
    toast({ kind: "Failure", text: inviteProblemOf(displayName, error, space.displayName) });
  }
}

/** The item whose submenu offers the spaces; none where there is no space to offer. */
export function inviteEntries<Space extends OfferedSpace>(
  label: string,
  spaces: readonly Space[],
  invite: (space: Space) => void,
): readonly MenuItem[] {
  if (spaces.length === 0) return [];
  const entries = spaces.map((space) => menuItem(space.spaceId, space.displayName, () => invite(space)));
  return [submenuItem("Invite", label, entries)];
}
