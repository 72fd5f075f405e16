/*
 * Shows a dialog card over the quick switcher that pairs its keys with what they do. The lines
 * come from a constant table and the card holds no state; the head and the overlay, with its
 * backdrop, all leave through the one `onClose` of the caller.
 */
import { DialogHead } from "../../common/controls/dialogs/dialog-head.tsx";
import { DialogOverlay } from "../../common/controls/dialogs/dialog-overlay.tsx";
import { KeyCapRow } from "../../common/controls/shortcuts/key-cap-row.tsx";
import styles from "./switcher-help.module.css";

const SWITCHER_HELP = "Quick Switcher";

/**
 * `text` is also the React key of its line, so no two lines may share their wording. Keys that
 * belong together, like the two arrows, share one line through `caps`.
 */
const HELP_LINES = [
  { caps: ["@"], text: "Searches people: the people of your rooms, then the server's directory." },
  { caps: ["#"], text: "Searches text channels: the rooms of your spaces and of Home." },
  { caps: ["*"], text: "Searches spaces." },
  { caps: ["↑", "↓"], text: "Moves the selection." },
  { caps: ["ENTER"], text: "Opens the selection." },
  { caps: ["ESC"], text: "Closes the quick switcher." },
];

/** Tells over the quick switcher what its keys do. */
export function SwitcherHelp({ onClose }: { readonly onClose: () => void }) {
  return (
    <DialogOverlay label={SWITCHER_HELP} onClose={onClose} onBackdrop={onClose}>
      <div className={styles.card}>
        <DialogHead title={SWITCHER_HELP} onClose={onClose} />
        <ul className={styles.lines}>
          {HELP_LINES.map(({ caps, text }) => (
            <li key={text} className={styles.line}>
              <KeyCapRow caps={caps} className={styles.caps} />
              {text}
            </li>
          ))}
        </ul>
      </div>
    </DialogOverlay>
  );
}
