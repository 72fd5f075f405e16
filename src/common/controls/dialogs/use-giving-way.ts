import { useEffect } from "react";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import { CountStore } from "../../core/count-store.ts";
import { useLatest } from "../use-latest.ts";
import { useDialogSlots } from "./dialog-slots.ts";

/** Counts the places that the reader has gone to by the quick switcher, which comes up over dialogues too. */
export const placesSwitchedTo = new CountStore();

/**
 * For a dialogue that fills the window: the room of a clicked notification would open beneath it, and so would what the
 * quick switcher leads to. What the dialogue asks comes first.
 */
export function useGivingWay(
  notifications: Pick<PageBridge, "onOpenRoom">,
  isOpen: boolean,
  giveWay: () => void,
): void {
  const isAsking = useDialogSlots().stack.length > 1;
  const opened = useLatest(() => {
    if (!isAsking) giveWay();
  });
  useEffect(() => {
    if (!isOpen) return;
    const stops = [notifications.onOpenRoom(opened), placesSwitchedTo.subscribe(opened)];
    return () => {
      for (const stop of stops) stop();
    };
  }, [isOpen, notifications, opened]);
}
