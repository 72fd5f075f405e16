import { createContext, use } from "react";
import type { DialogStack } from "./dialog-stack.ts";

/** What a dialogue's overlay needs of its layer. */
interface DialogSlots {
  readonly stack: DialogStack;
  /** Where overlays are drawn; absent until the layer stands. */
  readonly host: Element | null;
  /** Puts the dialogue on top; `focused` gets the focus back once it closes. */
  readonly open: (id: string, focused: Element | null) => void;
  readonly close: (id: string) => void;
}

export const SlotsContext = createContext<DialogSlots | undefined>(undefined);

export function useDialogSlots(): DialogSlots {
  const slots = use(SlotsContext);
  if (!slots) throw new Error("a dialogue opened outside a dialogue layer");
  return slots;
}
