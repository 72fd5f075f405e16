/*
 * Draws a switch row for each start setting in the report that useStartSettings reads, and sends
 * each flip back through that hook. The rows hold no state of their own: a switch shows what
 * `answer` says, so it moves only after the bridge has answered. Hardware acceleration passes
 * through a question first, and two of the rows are left out on macOS.
 */
import type { ConfirmationQuestion } from "../../../common/controls/dialogs/confirmation-dialog.tsx";
import { useDialogLayer } from "../../../common/controls/dialogs/use-dialog-layer.ts";
import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import { type SettingRow, SYSTEM_SECTION_WORDS } from "../navigation/section-words.ts";
import { rowAnchor } from "../pane/anchors.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import { SwitchRow } from "../rows/switch-row.tsx";
import styles from "./general-section.module.css";
import { type StartSettingsBridge, useStartSettings } from "./use-start-settings.ts";

const { subsections, rows } = SYSTEM_SECTION_WORDS;

const HARDWARE_ACCELERATION_QUESTION: ConfirmationQuestion = {
  title: "Change Hardware Acceleration",
  text: "Changing this setting will restart Talvero.",
  confirmLabel: "Okay",
  danger: false,
};

interface GeneralSectionProps {
  readonly startSettings: StartSettingsBridge;
  readonly platform: DesktopPlatform;
}

interface StartRowProps {
  readonly row: SettingRow;
  readonly sentence?: string;
  readonly on: boolean | undefined;
  /**
   * Undefined while the report is unread; StartRow then takes it as false.
   */
  readonly enabled: boolean | undefined;
  readonly onToggle: (next: boolean) => void;
}

/** How the app starts and what closing its window does. */
export function GeneralSection({ startSettings, platform }: GeneralSectionProps) {
  const { answer, keep, changeLoginItem } = useStartSettings(startSettings);
  const { confirm } = useDialogLayer();
  // Stays undefined until the report is read, so the switch isn't shown as off too early. After
  // that "On" gives true and the rest, "Unavailable" among them, gives false. The row for starting
  // minimised hangs on it too: it can be flipped only while the login item is on.
  const isOpenedAtLogin = answer && answer.loginItem === "On";
  // Saying no to the question ends here with no call to the bridge, so the row keeps its value.
  // Saying yes goes on to `keep`, which tells the reader of a failure itself.
  const changeAcceleration = async (next: boolean): Promise<void> => {
    if (await confirm(HARDWARE_ACCELERATION_QUESTION)) await keep("hardwareAcceleration", next);
  };
  return (
    <>
      <SubsectionHeading subsection={subsections.general} />
      {answer?.installed === false && <p className={styles.note}>Only in the installed Talvero</p>}
      <StartRow
        row={rows.loginItem}
        on={isOpenedAtLogin}
        enabled={answer?.installed && answer.loginItem !== "Unavailable"}
        onToggle={changeLoginItem}
      />
      {platform !== "macOS" && (
        <>
          <StartRow
            row={rows.startMinimised}
            sentence="Start Talvero in the background, out of your way."
            on={answer?.startMinimised}
            enabled={answer?.installed && isOpenedAtLogin}
            onToggle={(next) => void keep("startMinimised", next)}
          />
          <StartRow
            row={rows.minimiseToTray}
            sentence="Clicking X minimises Talvero instead of closing it completely."
            on={answer?.minimiseToTray}
            enabled={answer?.installed}
            onToggle={(next) => void keep("minimiseToTray", next)}
          />
        </>
      )}
      <StartRow
        row={rows.hardwareAcceleration}
        sentence="Uses your GPU to make Talvero run more smoothly. Turn this off if you're experiencing visual glitches or performance problems."
        on={answer?.hardwareAcceleration}
        enabled={answer !== undefined}
        onToggle={(next) => void changeAcceleration(next)}
      />
    </>
  );
}

/**
 * The default for `enabled` keeps a row locked before the report is there, while `on` is passed on
 * as it is, undefined included.
 */
function StartRow({ row, sentence, on, enabled = false, onToggle }: StartRowProps) {
  return (
    <SwitchRow
      plain
      title={row.label}
      sentence={sentence}
      checked={on}
      disabled={!enabled}
      onToggle={onToggle}
      dataAttributes={rowAnchor(row)}
    />
  );
}
