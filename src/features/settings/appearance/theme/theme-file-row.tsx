/*
 * Shows the buttons that export, import and reset the look. The work, with its messages and
 * failures, lies in the hook; this row ties each action to a label. It takes the system besides
 * the core because the hook saves and opens files through it.
 */
import { Button } from "../../../../common/controls/buttons/button.tsx";
import type { Core } from "../../../../common/core/core.ts";
import type { System } from "../../../../common/core/system.ts";
import { APPEARANCE_SECTION_WORDS } from "../../navigation/section-words.ts";
import { SettingText } from "../../rows/setting-text.tsx";
import { useThemeFile } from "../use-theme-file.ts";
import styles from "./theme-section.module.css";

interface ThemeFileRowProps {
  readonly core: Core;
  readonly system: System;
}

/** Takes a look to another computer, and back to what it was at first. */
export function ThemeFileRow({ core, system }: ThemeFileRowProps) {
  const { exportFile, importFile, reset } = useThemeFile(core, system);
  // The label is both the button's text and its React key, so it has to be unique. The actions
  // take no parameters, so the click event that they are called with is ignored.
  const buttons = [
    ["Export", exportFile],
    ["Import", importFile],
    ["Reset", reset],
  ] as const;
  return (
    <div>
      <SettingText
        row={APPEARANCE_SECTION_WORDS.rows.themeFile}
        as="h3"
        sentence="Export the accent, the roundness, the chat text size and the message display as a file, import one, or go back to the default look."
      />
      <div className={styles.buttons}>
        {buttons.map(([label, run]) => (
          <Button key={label} kind="Secondary" size="Large" type="button" onClick={run}>
            {label}
          </Button>
        ))}
      </div>
    </div>
  );
}
