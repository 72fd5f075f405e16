import { useRef } from "react";
import { useOwnClose } from "../../common/controls/dialogs/use-own-close.ts";
import type { LandLater } from "../../common/controls/room-menus/room-requests.ts";

/**
 * For a dialogue that makes or joins a room: what `land` gives closes it once that is done, and takes the reader there. Whoever
 * closes it by `leave` while it is busy stays where they are.
 */
export function useLanding(landLater: LandLater, onClose: () => void): { land: LandLater; leave: () => void } {
  const close = useOwnClose(onClose);
  const landing = useRef<ReturnType<LandLater>>(undefined);
  return {
    land(address) {
      const land = landLater(address);
      landing.current = land;
      return (made) => {
        if (made) close();
        land(made);
      };
    },
    leave() {
      landing.current?.(undefined);
      onClose();
    },
  };
}
