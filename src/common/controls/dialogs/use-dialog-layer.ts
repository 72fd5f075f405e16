import { createContext, use } from "react";
import type { ConfirmationQuestion } from "./confirmation-dialog.tsx";

/** What a view asks of the layer. */
export interface DialogLayerHandle {
  /** Asks the reader; false also when the layer or the reader goes away before the answer. */
  readonly confirm: (question: ConfirmationQuestion) => Promise<boolean>;
}

export const HandleContext = createContext<DialogLayerHandle | undefined>(undefined);

export function useDialogLayer(): DialogLayerHandle {
  const handle = use(HandleContext);
  if (!handle) throw new Error("a view asked for the dialogue layer outside one");
  return handle;
}
