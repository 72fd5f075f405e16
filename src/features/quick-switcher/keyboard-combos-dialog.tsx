/*
 * Shows the shortcuts in a dialog, drawn for the keyboard layout that `useKeyLayout` finds. Until
 * that layout is known, the dialog renders nothing at all, so no wrong keys flash up first. The
 * heading shows the dialog's own shortcut, and the sections below share the same layout and
 * platform.
 */
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";
import { Tooltip } from "../../common/controls/cards/tooltip.tsx";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import { ScrollArea } from "../../common/controls/focus/scroll-area.tsx";
import { ShortcutCaps } from "../../common/controls/shortcuts/key-cap-row.tsx";
import { useKeyLayout } from "../../common/controls/shortcuts/use-key-layout.ts";
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";
import { shortcutEntry } from "../../shared/shortcuts/shortcut-catalogue.ts";
import { ComboSections } from "./combo-sections.tsx";
import styles from "./keyboard-combos-dialog.module.css";

/**
 * Serves as the tooltip and as the button's label, so what is seen and what is read out agree.
 */
const CLOSE = "Close (Escape)";

interface KeyboardCombosDialogProps {
  readonly platform: DesktopPlatform;
  readonly onClose: () => void;
}

/** Every shortcut that the reader should know, as the keys of their own keyboard. */
export function KeyboardCombosDialog({ platform, onClose }: KeyboardCombosDialogProps) {
  const layout = useKeyLayout();
  if (!layout) return null;
  // Title and keys come from the catalogue entry of the shortcut that opens this dialog, so they
  // can't drift from what the list says about it.
  const { name, gestures } = shortcutEntry("KeyboardCombos");
  return (
    <DialogOverlay label={name} onClose={onClose} onBackdrop={onClose}>
      <div className={styles.card}>
        <header className={styles.head}>
          <h1 className={styles.title}>{name}</h1>
          <ShortcutCaps gestures={gestures} layout={layout} platform={platform} />
          <Tooltip text={CLOSE} placement="Above">
            <IconButton label={CLOSE} icon="XRegular" onClick={() => onClose()} className={styles.close} />
          </Tooltip>
        </header>
        <ScrollArea bar="Regular" className={styles.sections}>
          <ComboSections layout={layout} platform={platform} />
        </ScrollArea>
      </div>
    </DialogOverlay>
  );
}
