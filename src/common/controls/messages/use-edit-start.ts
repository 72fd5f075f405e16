import { useMemo } from "react";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import type { EditStore } from "../../core/timeline/edit-store.ts";
import { HeldKeys } from "../focus/held-keys.ts";
import { useToast } from "../toasts/use-toast.ts";

/**
 * Starts editing a message, or the reader's last one, and says when it could not be. What is typed before the box is there
 * is meant for it: in the message box it would go out as another message. Without an edit it waits there. A press of the
 * pointer leads elsewhere, and what is typed after it is written at once.
 */
export function useEditStart(edits: Pick<EditStore, "start" | "startLast">) {
  const toast = useToast();
  return useMemo(() => {
    const report = async (starting: ReturnType<EditStore["startLast"]>): Promise<void> => {
      const keys = new HeldKeys();
      const letGo = (): void => void keys.release(false);
      keys.hold();
      window.addEventListener("pointerdown", letGo, { capture: true });
      const outcome = await starting;
      window.removeEventListener("pointerdown", letGo, { capture: true });
      void keys.release(outcome === "Started");
      if (outcome === "Failed") toast({ kind: "Failure", text: "The message could not be edited." });
    };
    return {
      start: (key: TimelineKey, itemId: string) => report(edits.start(key, itemId)),
      startLast: (key: TimelineKey) => report(edits.startLast(key)),
    };
  }, [edits, toast]);
}
