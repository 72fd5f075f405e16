import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import type { System } from "../../core/system.ts";
import type { FollowLink } from "../room-menus/room-requests.ts";
import type { ShowToast } from "../toasts/use-toast.ts";

const logger = new Logger("common/controls/links/open-link");

/** Follows a link of a room's message, a page of the web in the browser, and tells the reader when none opened. */
export async function openLink(
  system: Pick<System, "openInBrowser">,
  toast: ShowToast,
  followLink: FollowLink,
  roomId: RoomId,
  address: string,
): Promise<void> {
  try {
    if (await followLink(address)) return;
    if (!(await system.openInBrowser(address))) throw new Error("the system opened no browser");
  } catch (error) {
    logger.warn("a link could not be opened in the browser", { roomId, error });
    toast({ kind: "Failure", text: "The link could not be opened in your browser." });
  }
}
