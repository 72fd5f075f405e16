/*
 * Exports, imports and resets the part of a look that a theme file holds. Export gets the look's
 * sheet from the core, turns its tokens into text and has the system save it. Import reads the
 * opened text, merges it into the present look, checks the result and stores it. Both tell success
 * or failure in toasts, while reset leaves its failure to keep.
 */
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { System } from "../../../common/core/system.ts";
import { CoreError, reasonOf } from "../../../shared/core-error.ts";
import { Logger } from "../../../shared/log.ts";
import { checkLook } from "../../../shared/look/look-settings.ts";
import { tokenValuesUnder } from "../../../shared/look/token-values.ts";
import { LOOK_WORDS } from "../failure-words.ts";
import { useKept } from "../rows/use-kept.ts";
import { readThemeFile } from "./read-theme-file.ts";
import { lookWith, themeFileValuesOf } from "./theme-file-values.ts";
import { writeThemeFile } from "./write-theme-file.ts";

const logger = new Logger("features/settings/appearance/use-theme-file");

const EXPORTED = "Theme exported.";
const IMPORTED = "Theme imported.";
const NOT_EXPORTED = "The theme could not be exported.";
const NOT_READ = "The theme file could not be read.";
const IMPORT_NOT_SAVED = "The imported theme could not be saved for the next start.";
const NOT_IMPORTED = "The theme file was not imported";
const THEME_FILE_TOO_LARGE_REASON = "it is larger than 1 MB";

/** What the reader can do with the part of their look that goes from one computer to another. */
interface ThemeFileActions {
  readonly exportFile: () => void;
  readonly importFile: () => void;
  /** Puts that part back to the product's own look. */
  readonly reset: () => void;
}

export function useThemeFile(
  core: Pick<Core, "setting" | "lookSheet" | "setSetting" | "defaultLook">,
  system: Pick<System, "saveThemeFile" | "openThemeFile">,
): ThemeFileActions {
  const toast = useToast();
  const keep = useKept();
  const succeeded = (text: string): void => toast({ kind: "Result", text });
  const failed = (text: string): void => toast({ kind: "Failure", text });
  const notImported = (reason: string): void => failed(`${NOT_IMPORTED}: ${reason}.`);

  const exportFile = async (): Promise<void> => {
    const look = core.setting("lookSettings").snapshot();
    if (!look) return;
    try {
      // A theme file has no field for saturation, so the sheet is made with this fixed value and
      // the reader's own doesn't enter the export.
      const settings = { ...look, saturation: 100 };
      const sheet = await core.lookSheet({ settings, saturateCustomColours: false, colours: "Written" });
      const saving = await system.saveThemeFile(writeThemeFile(look, tokenValuesUnder(sheet)));
      if (saving.outcome === "Saved") succeeded(EXPORTED);
      // A reported failure and a thrown error both reach the one toast at the end. Every other
      // outcome stops here, with a toast only if the file was saved.
      if (saving.outcome !== "Failed") return;
      logger.warn("a theme file could not be saved", { reason: saving.reason });
    } catch (error) {
      logger.warn("a theme file could not be exported", { error });
    }
    failed(NOT_EXPORTED);
  };

  const importFile = async (): Promise<void> => {
    try {
      const opening = await system.openThemeFile();
      if (opening.outcome === "Opened") await apply(opening.text);
      if (opening.outcome === "TooLarge") notImported(THEME_FILE_TOO_LARGE_REASON);
      // An opened or too large file has been dealt with above, so only a failed opening goes on to
      // the toast below.
      if (opening.outcome !== "Failed") return;
      logger.warn("a theme file could not be read", { reason: opening.reason });
    } catch (error) {
      logger.warn("a theme file could not be imported", { error });
    }
    failed(NOT_READ);
  };

  const apply = async (text: string): Promise<void> => {
    const reading = readThemeFile(text);
    if (reading.kind === "Refused") return notImported(reading.reason);
    const look = core.setting("lookSettings").snapshot();
    if (!look) return;
    try {
      const next = lookWith(look, reading.values);
      // The page shows a look before the core has looked at it.
      checkLook(next);
      // Awaited, so the success toast comes after the core has taken the look, and a rejection
      // lands in the catch below.
      await core.setSetting("lookSettings", next);
      succeeded(IMPORTED);
    } catch (error) {
      logger.warn("an imported theme file was not kept", { error });
      // The kind picks the message: a look that breaks the rules is told with its reason, a failed
      // store as a look not saved for the next start.
      const kind = error instanceof CoreError ? error.kind : undefined;
      if (kind === "InvalidSetting") notImported(reasonOf(error));
      if (kind === "Store") failed(IMPORT_NOT_SAVED);
    }
  };

  const resetLook = async (): Promise<void> => {
    const defaults = await core.defaultLook();
    // Read after the defaults have arrived, so a change made during the wait isn't overwritten
    // with an older look. Only the four fields of a theme file go back; others, such as the zoom,
    // stay.
    const look = core.setting("lookSettings").snapshot();
    if (look) await core.setSetting("lookSettings", lookWith(look, themeFileValuesOf(defaults)));
  };

  return {
    exportFile: () => void exportFile(),
    importFile: () => void importFile(),
    // Unlike the two above, resetLook catches nothing itself, so its promise is handed to keep.
    reset: () => keep(resetLook(), LOOK_WORDS),
  };
}
