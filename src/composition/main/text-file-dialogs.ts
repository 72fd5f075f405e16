/*
 * Lets the reader save a theme as a file and open one again, with the dialogues and the disk
 * behind operations that the constructor is given. Both ways end in an outcome that the page can
 * show: a dismissed dialogue is "Cancelled", and a failing operation becomes "Failed" with a fixed
 * reason. Only a save message of unknown shape throws.
 */
import { extname } from "node:path";
import type { ChosenPath, FileFilter } from "../../desktop-shell/interface.ts";
import type { ThemeFileOpenOutcome, ThemeFileSaveOutcome } from "../../shared/bridge/payloads.ts";
import { Logger } from "../../shared/log.ts";
import { themeFileSaveOf } from "./page-messages.ts";

const logger = new Logger("composition/main/text-file-dialogs");

const THEME_FILE_NAME = "Talvero theme.json";
const THEME_FILES: readonly FileFilter[] = [{ name: "Theme file", extensions: ["json"] }];
const ANY_FILE: FileFilter = { name: "All files", extensions: ["*"] };
/**
 * The limit itself still passes: 1048576 bytes open, one more is "TooLarge".
 */
const THEME_FILE_MAX_BYTES = 1024 * 1024;
const UNWRITABLE_REASON = "the file could not be written";
const UNREADABLE_REASON = "the file could not be read";

interface TextFileOperations {
  readonly chooseSavePath: (defaultPath: string, filters: readonly FileFilter[]) => Promise<ChosenPath>;
  readonly chooseFile: (filters: readonly FileFilter[]) => Promise<ChosenPath>;
  readonly write: (path: string, text: string) => Promise<void>;
  /** The file's size in bytes. */
  readonly size: (path: string) => Promise<number>;
  readonly read: (path: string) => Promise<string>;
}

/** Saves and opens the reader's theme file, which is only text here. Neither its place nor its name is logged. */
export class TextFileDialogs {
  readonly #operations: TextFileOperations;

  constructor(operations: TextFileOperations) {
    this.#operations = operations;
  }

  async saveThemeFile(message: unknown): Promise<ThemeFileSaveOutcome> {
    const save = themeFileSaveOf(message);
    if (save === undefined) {
      logger.warn("a theme file's save in no known shape is refused");
      throw new Error("a theme file's save came in no known shape");
    }
    try {
      const path = await this.#operations.chooseSavePath(THEME_FILE_NAME, THEME_FILES);
      if (!path) return { outcome: "Cancelled" };
      // The ending is settled after the dialogue, since the reader may have typed a name without
      // one.
      await this.#operations.write(await this.#withEnding(path), save.text);
      return { outcome: "Saved" };
    } catch (error) {
      logger.warn("a theme file could not be written", { code: codeOf(error) });
      return { outcome: "Failed", reason: UNWRITABLE_REASON };
    }
  }

  /** With an ending, unless that makes it a file that is there already: nobody was asked about that one. */
  async #withEnding(path: string): Promise<string> {
    // "mine" becomes "mine.json" if asking for that file's size fails, which is taken to mean that
    // there is none. If the size comes back, the file exists and "mine" stays; "mine.txt" is kept
    // in either case.
    const whole = `${path}.json`;
    if (extname(path) !== "") return path;
    return this.#operations.size(whole).then(
      () => path,
      () => whole,
    );
  }

  async openThemeFile(): Promise<ThemeFileOpenOutcome> {
    try {
      const path = await this.#operations.chooseFile([...THEME_FILES, ANY_FILE]);
      if (!path) return { outcome: "Cancelled" };
      // Asked before the read, so that a huge file is never loaded into memory.
      if ((await this.#operations.size(path)) > THEME_FILE_MAX_BYTES) return { outcome: "TooLarge" };
      return { outcome: "Opened", text: await this.#operations.read(path) };
    } catch (error) {
      logger.warn("a theme file could not be read", { code: codeOf(error) });
      return { outcome: "Failed", reason: UNREADABLE_REASON };
    }
  }
}

/**
 * Only the code is logged, such as "ENOENT", because the messages of Node's file errors contain
 * the path.
 */
const codeOf = (error: unknown): string => {
  const code = (error as NodeJS.ErrnoException | undefined)?.code;
  return typeof code === "string" && code !== "" ? code : "none";
};
