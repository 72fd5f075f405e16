/*
 * Turns a permalink in a message into an open room, an open message or an offer to join. The
 * answer is false for a link to another host, or when the core finds nothing behind it, and
 * otherwise true.
 */
import type { FollowLink } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { stillThere } from "../../../common/core/places/still-there.ts";
import { PERMALINK_HOST } from "../../../shared/markup/document.ts";

/** Follows the links of messages: a room that the reader isn't in is offered to them. */
export function linkFollowing(
  core: Pick<Core, "linkedRoom">,
  chosenPlace: ChosenPlaceStore,
  opener: Pick<RoomOpener, "openMade" | "openMessage">,
  offer: (address: string) => void,
): FollowLink {
  return async (address) => {
    if (URL.parse(address)?.host !== PERMALINK_HOST) return false;
    const asking = core.linkedRoom(address);
    // A link to a message passes undefined here as its room, so that openMessage below does the
    // opening.
    const opening = opener.openMade(
      asking.then((linked) => (linked?.message ? undefined : linked?.joined)),
      { asked: address },
    );
    const isStillThere = stillThere(chosenPlace);
    const isOpen = await opening;
    const linked = await asking;
    if (linked === undefined) return false;
    const { joined, message } = linked;
    // A reader who has moved on meanwhile is not pulled back, yet the link counts as followed.
    if (isOpen || !isStillThere()) return true;
    if (message) await opener.openMessage(message);
    else if (!joined) offer(address);
    return true;
  };
}
