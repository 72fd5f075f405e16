import { createContext, use } from "react";
import type { ConfirmationQuestion } from "./confirmation-dialog.tsx";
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

/** What a view asks of the layer. */
export interface DialogLayerHandle {
  /** Asks the reader; false also when the layer or the reader goes away before the answer. */
  readonly confirm: (question: ConfirmationQuestion) => Promise<boolean>;
}

export const SlotsContext = createContext<DialogSlots | undefined>(undefined);
export const HandleContext = createContext<DialogLayerHandle | undefined>(undefined);

export function useDialogLayer(): DialogLayerHandle {
  const handle = use(HandleContext);
  if (!handle) throw new Error("a view asked for the dialogue layer outside one");
  return handle;
}

export function useDialogSlots(): DialogSlots {
  const slots = use(SlotsContext);
  if (!slots) throw new Error("a dialogue opened outside a dialogue layer");
  return slots;
}
