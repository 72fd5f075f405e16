/*
 * Gives `copyOrSay` a function that asks the core for the link, not the link itself, so the asking
 * happens inside that call, next to the message for a failure.
 */
import { copyOrSay } from "../../../common/controls/menus/clipboard-copy.ts";
import type { ShowToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { System } from "../../../common/core/system.ts";
import type { UserId } from "../../../shared/core-port/identifiers.ts";

/**
 * Only what is used here, so a whole `ProfileHost` fits.
 */
interface SharingHost {
  readonly core: Pick<Core, "personLink">;
  readonly system: Pick<System, "copyText">;
}

/** Copies the link of a person's profile. Never fails: the reader is told. */
export function shareProfile({ core, system }: SharingHost, toast: ShowToast, userId: UserId): Promise<boolean> {
  return copyOrSay(system, toast, () => core.personLink(userId), "The profile's link could not be copied.");
}
