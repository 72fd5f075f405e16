import { copyOrSay } from "../../../common/controls/menus/clipboard-copy.ts";
import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import type { System } from "../../../common/core/system.ts";
import { reasonOf } from "../../../shared/core-error.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/profiles/menus/person-actions");

interface MessagingHost {
  readonly core: Pick<Core, "openDirectMessage">;
  readonly opening: Pick<RoomOpener, "later">;
}

/** Opens the conversation with a person, made anew if there is none; gives whether it did. Never fails. */
export async function openDirectMessage(
  { core, opening }: MessagingHost,
  toast: ShowToast,
  userId: UserId,
): Promise<boolean> {
  const open = opening.later();
  try {
    await open(await core.openDirectMessage(userId));
    return true;
  } catch (error) {
    logger.warn("a direct message could not be opened", { userId, error });
    toast({ kind: "Failure", text: `The conversation could not be opened: ${reasonOf(error)}.` });
    return false;
  }
}

interface SharingHost {
  readonly core: Pick<Core, "personLink">;
  readonly system: Pick<System, "copyText">;
}

/** Copies the link of a person's profile. Never fails: the reader is told. */
export function shareProfile({ core, system }: SharingHost, toast: ShowToast, userId: UserId): Promise<boolean> {
  return copyOrSay(system, toast, () => core.personLink(userId), "The profile's link could not be copied.");
}
