import { useEffect } from "react";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import { useLatest } from "../use-latest.ts";
import { useDialogSlots } from "./dialog-slots.ts";

/**
 * For a dialogue that fills the window: the room of a clicked notification would open beneath it. What the dialogue asks
 * comes first.
 */
export function useGivingWay(
  notifications: Pick<PageBridge, "onOpenRoom">,
  isOpen: boolean,
  giveWay: () => void,
): void {
  const isAsking = useDialogSlots().stack.length > 1;
  const clicked = useLatest(() => {
    if (!isAsking) giveWay();
  });
  useEffect(() => (isOpen ? notifications.onOpenRoom(clicked) : undefined), [isOpen, notifications, clicked]);
}
