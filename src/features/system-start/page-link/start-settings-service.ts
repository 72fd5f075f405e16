/*
 * Joins the stored start settings and the system's login item into one report for the page, and
 * sends each change to the part that carries it out. The login item's state isn't kept here but
 * asked for anew with each report and after each change.
 */
import type {
  LoginItemChange,
  LoginItemState,
  StartSettingKind,
  StartSettingOutcome,
  StartSettingsReport,
} from "../../../shared/bridge/payloads.ts";
import { Logger } from "../../../shared/log.ts";
import type { LoginItem } from "../login-item/login-item.ts";
import type { StartSettingsStore } from "../start-settings/start-settings-store.ts";

const logger = new Logger("features/system-start/page-link/start-settings-service");

interface StartSettingsParts {
  readonly settings: StartSettingsStore;
  /** Whether the run is a packed copy. */
  readonly installed: boolean;
  /**
   * Undefined where this run can't be started at login; the page then hears "Unavailable" instead
   * of "Off".
   */
  readonly loginItem: LoginItem | undefined;
  readonly changeHardwareAcceleration: (on: boolean) => Promise<StartSettingOutcome>;
}

/** Answers the page's questions about the start settings, and changes them for it. */
export class StartSettingsService {
  readonly #parts: StartSettingsParts;

  constructor(parts: StartSettingsParts) {
    this.#parts = parts;
  }

  async read(): Promise<StartSettingsReport> {
    const { settings, installed } = this.#parts;
    return { ...settings.current(), installed, loginItem: await this.#loginItemState() };
  }

  change(setting: StartSettingKind, on: boolean): Promise<StartSettingOutcome> {
    // This setting takes effect only through a restart, so it goes to a function of its own; the
    // others are just stored.
    if (setting === "hardwareAcceleration") return this.#parts.changeHardwareAcceleration(on);
    return this.#parts.settings.set(setting, on);
  }

  async changeLoginItem(on: boolean): Promise<LoginItemChange> {
    const { loginItem } = this.#parts;
    if (loginItem === undefined) {
      logger.warn("a change of the login item came where the run offers none", { on });
      return { outcome: "Refused", loginItem: "Unavailable" };
    }
    const outcome = await loginItem.set(on);
    // The state is read back even after a refusal, so the page shows what the system holds, not
    // what was asked: a refused turning on with no entry there gives "Refused" and "Off".
    return { outcome, loginItem: await this.#loginItemState() };
  }

  async #loginItemState(): Promise<LoginItemState> {
    const { loginItem } = this.#parts;
    if (loginItem === undefined) return "Unavailable";
    return (await loginItem.isOn()) ? "On" : "Off";
  }
}
