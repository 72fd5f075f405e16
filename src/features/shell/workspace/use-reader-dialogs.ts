import { useCallback, useState } from "react";
import { useWindowShortcut } from "../../../common/controls/shortcuts/use-window-shortcut.ts";
import { useKeyboardCombos } from "../../quick-switcher/use-keyboard-combos.ts";
import { useQuickSwitcher } from "../../quick-switcher/use-quick-switcher.ts";

/** Holds which of the reader's own dialogues are open. The settings keep the keys of the others from acting. */
export function useReaderDialogs() {
  const [settingsOpen, setSettingsOpen] = useState(false);
  const openSettings = useCallback(() => setSettingsOpen(true), []);
  const switcher = useQuickSwitcher(!settingsOpen);
  const combos = useKeyboardCombos(!settingsOpen);
  useWindowShortcut("OpenSettings", openSettings);
  return { settingsOpen, setSettingsOpen, openSettings, switcher, combos };
}
