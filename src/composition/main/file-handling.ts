import type { ChosenPath } from "../../desktop-shell/interface.ts";
import type { FileSource, SaveOutcome } from "../../shared/bridge/payloads.ts";
import { CoreError, reasonOf } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { fileSaveOf } from "./page-messages.ts";

const logger = new Logger("composition/main/file-handling");

const FALLBACK_NAME = "file";
const UNREACHED_REASON = "the save did not reach the core";
const PLACE_HELD_BACK_REASON = "the reason named the chosen place and is held back";

/** Control characters, and those that a file system or a shell gives a meaning of its own. */
const UNSAFE_IN_NAMES = /[\p{Cc}<>:"|?*]/gu;

/** The most bytes that a disk takes as a name. */
const LONGEST_NAME = 255;

/** The file name that a save dialogue offers for the page's name. */
export function fileNameOf(name: string): string {
  const last = name.split(/[/\\]/).at(-1) ?? "";
  return shortened(last.replaceAll(UNSAFE_IN_NAMES, "").replace(/[. ]+$/, "")) || FALLBACK_NAME;
}

/** The name with as much of its beginning as there is room for, and with its ending. */
function shortened(name: string): string {
  const [ending = ""] = /\.[^.]{1,20}$/.exec(name) ?? [];
  const beginning = Buffer.from(name.slice(0, name.length - ending.length));
  const kept = beginning.subarray(0, LONGEST_NAME - Buffer.byteLength(ending));
  // Half a letter at the end is left out.
  return new TextDecoder().decode(kept, { stream: true }) + ending;
}

/** The failure's reason as the page may see it: the place that the reader chose stays with the main process. */
export function reasonWithoutPlace(text: string, path: string): string {
  const folder = path.replace(/[/\\][^/\\]*$/, "");
  const isMoreThanRoot = /[^/\\:.]/.test(folder.replace(/^[a-z]:/i, ""));
  const places = isMoreThanRoot ? [path, folder] : [path];
  const compared = text.toLowerCase();
  return places.some((place) => compared.includes(place.toLowerCase())) ? PLACE_HELD_BACK_REASON : text;
}

/** Saves a message's or a room's file where the reader says; the core host writes it, decrypted. */
export class FileHandling {
  readonly #choosePath: (defaultPath: string) => Promise<ChosenPath>;
  readonly #save: (source: FileSource, path: string) => Promise<void>;

  constructor(
    choosePath: (defaultPath: string) => Promise<ChosenPath>,
    save: (source: FileSource, path: string) => Promise<void>,
  ) {
    this.#choosePath = choosePath;
    this.#save = save;
  }

  async saveFile(message: unknown): Promise<SaveOutcome> {
    const save = fileSaveOf(message);
    if (save === undefined) {
      logger.warn("a file's save in no known shape is refused");
      throw new Error("a file's save came in no known shape");
    }
    let path: ChosenPath;
    try {
      path = await this.#choosePath(fileNameOf(save.name));
    } catch (error) {
      return { outcome: "Failed", kind: "Failed", reason: reasonOf(error) };
    }
    if (!path) return { outcome: "Cancelled" };
    try {
      await this.#save(save.source, path);
      return { outcome: "Saved" };
    } catch (error) {
      const isFromCore = error instanceof CoreError;
      const kind = isFromCore ? error.kind : "Failed";
      logger.warn("a file could not be saved", { kind });
      const reason = isFromCore ? reasonWithoutPlace(error.message, path) : UNREACHED_REASON;
      return { outcome: "Failed", kind, reason };
    }
  }
}
