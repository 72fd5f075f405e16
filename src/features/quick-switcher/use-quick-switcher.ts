import { useMemo, useState } from "react";
import { useWindowShortcut } from "../../common/controls/shortcuts/use-window-shortcut.ts";

/** Holds whether the quick switcher is open. Its shortcut turns it while `keysAct`. */
export function useQuickSwitcher(keysAct: boolean): {
  readonly open: boolean;
  readonly show: () => void;
  readonly close: () => void;
} {
  const [open, setOpen] = useState(false);
  useWindowShortcut("QuickSwitcher", () => setOpen((isOpen) => !isOpen), keysAct);
  const turning = useMemo(() => ({ show: () => setOpen(true), close: () => setOpen(false) }), []);
  return { open, ...turning };
}
