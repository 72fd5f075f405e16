import { useCallback, useState } from "react";
import { useWindowShortcut } from "../../common/controls/shortcuts/use-window-shortcut.ts";

/** Holds whether the list of shortcuts is open. Only its own shortcut opens it, while `keysAct`. */
export function useKeyboardCombos(keysAct: boolean): { readonly open: boolean; readonly close: () => void } {
  const [open, setOpen] = useState(false);
  useWindowShortcut("KeyboardCombos", () => setOpen((isOpen) => !isOpen), keysAct);
  return { open, close: useCallback(() => setOpen(false), []) };
}
