import type { ConfirmationQuestion } from "../../../common/controls/dialogs/confirmation-dialog.tsx";
import type { RoomPrivacy } from "../../../shared/core-port/rooms.ts";

const LEAD = "By making a channel private, only invited members will be able to";

/** What the switch does to a channel. */
export const privacyDescriptionOf = (openTo: RoomPrivacy["openTo"]): string =>
  openTo === "SpaceMembers"
    ? `${LEAD} see and join it. Off, every member of the space can join it.`
    : `${LEAD} join it. Off, anyone can join it, and it is listed in your server's room directory.`;

/** What the reader is asked before the channel becomes private or not; nothing where it stays among people they know. */
export function privacyQuestionOf(
  { openTo }: Pick<RoomPrivacy, "openTo">,
  isPrivate: boolean,
): ConfirmationQuestion | undefined {
  if (isPrivate || openTo !== "Anyone") return undefined;
  return {
    title: "Make Channel Public",
    text: "Anyone will be able to join this channel, and it will be listed in your server's room directory.",
    confirmLabel: "Make Public",
    danger: false,
  };
}
