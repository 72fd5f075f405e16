import { readFileSync } from "node:fs";
import { rename, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { StartSettingKind, StartSettingOutcome, StartSettings } from "../../../shared/bridge/payloads.ts";
import { Logger } from "../../../shared/log.ts";
import { isMissing } from "../../../shared/node/is-missing.ts";
import { WriteChain } from "../../../shared/write-chain.ts";
import { DEFAULT_START_SETTINGS, startSettingsOf, startSettingsText } from "./start-settings.ts";

const logger = new Logger("features/system-start/start-settings/start-settings-store");

const START_SETTINGS_FILE = "start-settings.json";

interface SettingsFiles {
  read(file: string): string;
  write(file: string, text: string): Promise<void>;
  rename(from: string, to: string): Promise<void>;
}

export const FILES_ON_DISK: SettingsFiles = {
  read: (file) => readFileSync(file, "utf8"),
  write: (file, text) => writeFile(file, text, "utf8"),
  rename,
};

/** The reader's settings that are needed before the windows' engine starts, kept in a small file of their own. */
export class StartSettingsStore {
  readonly #file: string;
  readonly #files: SettingsFiles;
  readonly #writes = new WriteChain();
  #settings: StartSettings;

  private constructor(file: string, files: SettingsFiles, settings: StartSettings) {
    this.#file = file;
    this.#files = files;
    this.#settings = settings;
  }

  /** Reads the folder's file at once, so that the start can follow it; without one the defaults hold. */
  static load(folder: string, files: SettingsFiles = FILES_ON_DISK): StartSettingsStore {
    const file = join(folder, START_SETTINGS_FILE);
    return new StartSettingsStore(file, files, readSettings(file, files));
  }

  current(): StartSettings {
    return this.#settings;
  }

  /** The change holds at once; the answer tells whether the next start will know it. */
  set(kind: StartSettingKind, on: boolean): Promise<StartSettingOutcome> {
    this.#settings = { ...this.#settings, [kind]: on };
    return this.#writes.run(() => this.#write());
  }

  /** Replaces the file whole, so that a start never reads half of one. */
  async #write(): Promise<StartSettingOutcome> {
    const file = this.#file;
    try {
      await this.#files.write(`${file}.tmp`, startSettingsText(this.#settings));
      await this.#files.rename(`${file}.tmp`, file);
      return "Saved";
    } catch (error) {
      logger.warn("the start settings could not be written", { file, error });
      return "HeldForRun";
    }
  }
}

function readSettings(file: string, files: SettingsFiles): StartSettings {
  try {
    return startSettingsOf(files.read(file));
  } catch (error) {
    if (isMissing(error)) logger.info("no start settings are kept yet, the defaults hold", { file });
    else logger.warn("the start settings could not be read, the defaults hold", { file, error });
    return DEFAULT_START_SETTINGS;
  }
}
