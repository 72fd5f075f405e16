import type { UserId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import type { System } from "../../core/system.ts";
import type { ShowToast } from "../toasts/use-toast.ts";
import { type MenuItem, menuItem } from "./menu-entries.ts";

const logger = new Logger("common/controls/menus/clipboard-copy");

/** Copies a text, or one that is still to be read, and tells the reader when it can't be. Gives whether it was copied. */
export async function copyOrSay(
  system: Pick<System, "copyText">,
  toast: ShowToast,
  text: string | (() => Promise<string>),
  failure: string,
): Promise<boolean> {
  try {
    await system.copyText(typeof text === "string" ? text : await text());
    return true;
  } catch (error) {
    logger.warn("a text could not be copied", { failure, error });
    toast({ kind: "Failure", text: failure });
    return false;
  }
}

export function copyUserId(system: Pick<System, "copyText">, toast: ShowToast, userId: UserId): Promise<boolean> {
  return copyOrSay(system, toast, userId, "The user ID could not be copied.");
}

export const copyUserIdEntry = (copy: () => void): MenuItem =>
  menuItem("CopyUserId", "Copy User ID", copy, { icon: "IdSquare" });
