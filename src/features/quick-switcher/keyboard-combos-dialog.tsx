import { StandInDialog } from "../../common/controls/dialogs/stand-in-dialog.tsx";
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";

interface KeyboardCombosDialogProps {
  readonly platform: DesktopPlatform;
  readonly onClose: () => void;
}

/** Stands in for the list of keyboard shortcuts. */
export function KeyboardCombosDialog({ onClose }: KeyboardCombosDialogProps) {
  return <StandInDialog title="Keyboard Combos" onClose={onClose} />;
}
