import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";
import { PERMALINK_PREFIX } from "../../../shared/markup/document.ts";
import type { Core } from "../../core/core.ts";
import type { RoomOpener } from "../../core/places/room-opener.ts";
import type { System } from "../../core/system.ts";
import type { ShowToast } from "../toasts/use-toast.ts";

const logger = new Logger("features/timeline/row/use-row-actions");

/** What leads to where links point. */
export interface LinkOpening {
  readonly core: Pick<Core, "linkedPlace">;
  readonly opener: Pick<RoomOpener, "open">;
  readonly system: Pick<System, "openInBrowser">;
  readonly toast: ShowToast;
}

/**
 * Opens a link of a room's message: one to a room of the reader's, or to a message there, leads to it; any other opens in
 * the browser, and the reader is told when none did.
 */
export async function openLink(opening: LinkOpening, roomId: RoomId, address: string): Promise<void> {
  const { core, opener, system, toast } = opening;
  try {
    const place = address.startsWith(PERMALINK_PREFIX) ? await core.linkedPlace(address) : undefined;
    if (place) {
      await opener.open(place.roomId, place.eventId);
      return;
    }
    if (!(await system.openInBrowser(address))) throw new Error("the system opened no browser");
  } catch (error) {
    logger.warn("a link could not be opened in the browser", { roomId, error });
    toast({ kind: "Failure", text: "The link could not be opened in your browser." });
  }
}
