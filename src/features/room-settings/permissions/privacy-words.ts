import type { ConfirmationQuestion } from "../../../common/controls/dialogs/confirmation-dialog.tsx";
import type { RoomPrivacy } from "../../../shared/core-port/rooms.ts";

const LEAD = "By making a channel private, only invited members will be able to";

/** What the switch does to a channel. */
export function privacyDescriptionOf({ openTo, isListed }: Pick<RoomPrivacy, "openTo" | "isListed">): string {
  if (openTo === "SpaceMembers") return `${LEAD} see and join it. Off, every member of the space can join it.`;
  return isListed
    ? `${LEAD} join it. Off, anyone can join it, and it is listed in your server's room directory.`
    : `${LEAD} join it. Off, anyone who has its link can join it.`;
}

/** What the reader is asked before the channel becomes private or not; nothing where it stays among people they know. */
export function privacyQuestionOf(
  { openTo }: Pick<RoomPrivacy, "openTo">,
  isPrivate: boolean,
): ConfirmationQuestion | undefined {
  if (isPrivate || openTo !== "Anyone") return undefined;
  return {
    title: "Make Channel Public",
    // Many homeservers list only what their operator allows, and nobody can ask before.
    text: "Anyone who has its link will be able to join this channel, and your server may list it in its room directory.",
    confirmLabel: "Make Public",
    danger: false,
  };
}
