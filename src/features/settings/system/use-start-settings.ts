/*
 * Reads the start settings over the bridge and holds the report as React state. Both ways to
 * change a setting wait for the bridge before they merge the outcome into that report, so a call
 * that fails leaves the switches as they were and raises a toast.
 */
import { useEffect, useState } from "react";
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { PageBridge } from "../../../shared/bridge/page-bridge.ts";
import type { StartSettingKind, StartSettingsReport } from "../../../shared/bridge/payloads.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/settings/system/use-start-settings");

const NOT_KEPT = "The System setting could not be saved for the next start.";
const LOGIN_REFUSED = "Starting with your computer could not be changed.";

export type StartSettingsBridge = Pick<PageBridge, "startSettings" | "changeStartSetting" | "changeLoginItem">;

/** How the app starts, as the main process keeps it. What is shown changes only with its answers. */
interface StartSettings {
  /** None until it has been read. */
  readonly answer: StartSettingsReport | undefined;
  /** Never fails: the reader is told. */
  readonly keep: (setting: StartSettingKind, on: boolean) => Promise<void>;
  readonly changeLoginItem: (on: boolean) => void;
}

export function useStartSettings(bridge: StartSettingsBridge): StartSettings {
  const toast = useToast();
  const [answer, setAnswer] = useState<StartSettingsReport>();
  // Merges only into a report that is there: before the first read the state stays undefined,
  // since one changed field would otherwise pass for a whole report.
  const update = (change: Partial<StartSettingsReport>): void =>
    setAnswer((before) => before && { ...before, ...change });
  const tell = (text: string): void => toast({ kind: "Failure", text });

  useEffect(() => {
    // The cleanup clears this, so an answer that arrives after the view is gone, or from an
    // earlier `bridge`, is dropped.
    let isShown = true;
    bridge.startSettings().then(
      (report) => {
        if (isShown) setAnswer(report);
      },
      (error) => logger.warn("the start settings could not be read", { error }),
    );
    return () => {
      isShown = false;
    };
  }, [bridge]);

  const keep: StartSettings["keep"] = async (setting, on) => {
    try {
      const outcome = await bridge.changeStartSetting(setting, on);
      update({ [setting]: on });
      // The switch has already moved here: with "HeldForRun" the new value is shown, and the toast
      // adds that it isn't saved.
      if (outcome === "HeldForRun") tell(NOT_KEPT);
    } catch (error) {
      logger.warn("a start setting could not be kept", { setting, on, error });
      tell(NOT_KEPT);
    }
  };
  const changeLoginItem = async (on: boolean): Promise<void> => {
    try {
      const { outcome, loginItem } = await bridge.changeLoginItem(on);
      // Takes the value that came back, not `on`, so a refused change shows what the bridge
      // reports.
      update({ loginItem });
      if (outcome === "Refused") tell(LOGIN_REFUSED);
    } catch (error) {
      logger.warn("the login item could not be changed", { on, error });
      tell(LOGIN_REFUSED);
    }
  };
  return { answer, keep, changeLoginItem: (on) => void changeLoginItem(on) };
}
