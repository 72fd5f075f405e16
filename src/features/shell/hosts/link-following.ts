import type { FollowLink } from "../../../common/controls/room-menus/room-requests.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ChosenPlaceStore } from "../../../common/core/places/chosen-place-store.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { stillThere } from "../../../common/core/places/still-there.ts";
import { PERMALINK_HOST } from "../../../shared/markup/document.ts";

/** Follows the links of messages, by the rule of `stillThere`: a room that the reader isn't in is offered to them. */
export function linkFollowing(
  core: Pick<Core, "linkedRoom">,
  chosenPlace: ChosenPlaceStore,
  opener: Pick<RoomOpener, "later" | "openMessage">,
  offer: (address: string) => void,
): FollowLink {
  return async (address) => {
    if (URL.parse(address)?.host !== PERMALINK_HOST) return false;
    const isStillThere = stillThere(chosenPlace);
    const linked = await core.linkedRoom(address);
    if (linked === undefined) return false;
    const { joined, message } = linked;
    if (!isStillThere()) return true;
    if (message) await opener.openMessage(message);
    else if (joined) await opener.later()(joined);
    else offer(address);
    return true;
  };
}
