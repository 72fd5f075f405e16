/*
 * Takes files into a timeline's box, reads them and sends them with the box's text and reply.
 * Added files are staged at once, each with a promise of its reading, while the size limit and the
 * contents are checked behind it. Sending waits for those promises, asks the core, and turns the
 * outcome into tiles that leave and tiles that stay with a refusal. The staged-files store holds
 * the tiles by timeline, so the hook itself keeps no list.
 */
import { useToast } from "../../../common/controls/toasts/use-toast.ts";
import type { Core } from "../../../common/core/core.ts";
import type { PageStores } from "../../../common/core/page-stores.ts";
import type { FileRefusal, ReadFile, StagedTile } from "../../../common/core/timeline/staged-files-store.ts";
import { readUploadLimit } from "../../../common/core/upload-limit.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { FilesOutcome } from "../../../shared/core-port/composing.ts";
import { Logger } from "../../../shared/log.ts";
import { type TimelineKey, timelineKeyText } from "../../../shared/timeline-key.ts";
import { withoutTurns } from "../../../shared/without-turns.ts";
import { refusalText } from "../command-words.ts";
import type { TakenReply } from "../use-reply.ts";
import { type FileReaders, readFile } from "./file-reading.ts";
import { fileRefusalText, refusalsOfOversized } from "./file-refusals.ts";

const logger = new Logger("features/composer/files/use-file-sending");

/** What the files of a box are sent with. */
interface Caption {
  readonly markdown: string;
  /** Takes the box's reply, if it has one; called only when the files really go. */
  readonly takeReply: () => TakenReply | undefined;
}

export interface FileSending {
  readonly tiles: readonly StagedTile[];
  readonly add: (files: readonly File[]) => void;
  readonly remove: (id: number) => void;
  /** Sends all files that wait; while some are on their way it does nothing. */
  readonly send: (caption: Caption) => void;
}

/**
 * One shared empty list, so a box without files gets the same array at each render.
 */
const NO_TILES: readonly StagedTile[] = [];

/** The files that wait in the box of a timeline. */
export function useFileSending(
  core: Pick<Core, "sendFiles" | "uploadLimit">,
  key: TimelineKey,
  { stagedFiles: staged, leftTexts }: Pick<PageStores, "stagedFiles" | "leftTexts">,
  readers: FileReaders,
): FileSending {
  const toast = useToast();
  const tiles = useStore(staged).get(timelineKeyText(key)) ?? NO_TILES;
  const fail = (text: string): void => toast({ kind: "Failure", text });

  // Oversized files are told in one toast and left out, while the rest go on. With a limit of 100
  // bytes, a file of 100 passes and one of 101 is refused. An unknown limit lets all through.
  const withinLimit = async (files: readonly File[]): Promise<readonly File[]> => {
    const limit = await readUploadLimit(core);
    if (limit === undefined) return files;
    const refused = files.filter(({ size }) => size > limit);
    if (refused.length > 0) {
      fail(
        refused
          .map(({ name, size }) => `${withoutTurns(name)}: ${fileRefusalText({ kind: "TooLarge", size, limit })}`)
          .join("; "),
      );
    }
    return files.filter(({ size }) => size <= limit);
  };

  /** Files that were chosen together belong together: where one can't be read, none is. */
  const readAll = async (files: readonly File[]): Promise<ReadonlyMap<File, ReadFile>> => {
    const unread: string[] = [];
    const read = new Map<File, ReadFile>();
    // Catches its own failure, so the Promise.all below waits for every file and one toast can
    // name all that failed.
    const readOne = async (file: File): Promise<void> => {
      try {
        read.set(file, await readFile(file, readers));
      } catch (error) {
        logger.warn("a file could not be read", { ...key, error });
        unread.push(`${withoutTurns(file.name)}: the file could not be read.`);
      }
    };
    await Promise.all((await withinLimit(files)).map(readOne));
    if (unread.length === 0) return read;
    fail(unread.join(" "));
    // An empty map makes the lookup in add fail for each file of this choice, even those that were
    // read.
    return new Map();
  };

  const add = (files: readonly File[]): void => {
    if (files.length === 0) return;
    // One promise is shared by all files of the choice, so no tile's reading settles before the
    // whole group is decided. Of three files with one unreadable, all three reject; an oversized
    // one rejects alone.
    const reading = readAll(files);
    const readingOf = async (file: File): Promise<ReadFile> => {
      const read = (await reading).get(file);
      if (!read) throw new Error("the file is not taken");
      return read;
    };
    staged.stage(
      key,
      files.map((file) => ({ name: withoutTurns(file.name), reading: readingOf(file) })),
    );
  };

  /** The files that wait now, once they are read. Those that can't be have left the box by then. */
  const readTiles = async (): Promise<readonly StagedTile[]> => {
    const waiting = staged.tilesOf(key);
    // Waits for failures too: with Promise.all, the first rejection would end the wait while other
    // files are still being read.
    await Promise.allSettled(waiting.map(({ file }) => file));
    // Asks the store again, because tiles may have been removed during the wait. Matching by id
    // also keeps files added meanwhile out of this sending.
    return staged.tilesOf(key).filter(({ id }) => waiting.some((tile) => tile.id === id));
  };

  const send = async ({ markdown, takeReply }: Caption): Promise<void> => {
    // The reply is taken before the first wait, so each way out on which no file went has to give
    // it back.
    const reply = takeReply();
    const sent = await readTiles();
    if (sent.length === 0) return reply?.giveBack();
    try {
      // A reading that rejects here ends in the catch below, before the core is asked to send.
      const files = await Promise.all(sent.map(({ file }) => file));
      const outcome = await core.sendFiles(key, files, markdown, reply?.to);
      // A refusal of the whole sending leaves the tiles waiting and unmarked, so its reason goes
      // into a toast.
      if (outcome.kind === "Refused") {
        reply?.giveBack();
        return fail(refusalText(outcome));
      }
      const { gone, refusals } = resultOf(outcome, sent);
      // Only what went leaves the box; the rest can be sent again or deleted.
      for (const { id } of gone) staged.remove(key, id);
      if (outcome.kind !== "Sent") staged.refuse(key, refusals);
      if (outcome.kind === "Stopped") logger.warn("a file could not be sent", { ...key, error: outcome.error });
      // The caption and the reply went with the first file.
      if (gone.length > 0) {
        leftTexts.sent(key, markdown);
        staged.sent(key, markdown);
      } else reply?.giveBack();
    } catch (error) {
      reply?.giveBack();
      logger.warn("the files could not be sent", { ...key, error });
      fail("The files could not be sent.");
    }
  };

  return {
    tiles,
    add,
    remove: (id) => staged.remove(key, id),
    send: (caption) => void staged.sendOnce(key, () => send(caption)),
  };
}

interface SendingResult {
  readonly gone: readonly StagedTile[];
  readonly refusals: ReadonlyMap<number, FileRefusal>;
}

/** What an outcome means for the tiles that were sent. */
export function resultOf(
  outcome: Exclude<FilesOutcome, { kind: "Refused" }>,
  sent: readonly StagedTile[],
): SendingResult {
  // "Refused" is kept out by the type, since send deals with it before it calls this.
  switch (outcome.kind) {
    case "Sent":
      return { gone: sent, refusals: new Map() };
    case "TooLarge":
      // One oversized file is enough for no tile to count as gone; those within the limit stay
      // without a mark.
      return { gone: [], refusals: refusalsOfOversized(sent, outcome.oversized, outcome.limit) };
    case "Stopped": {
      // Held between 0 and the number of tiles, since a negative index would make slice count from
      // the end. With three tiles and index 1, the first is gone, the second is refused and the
      // third just waits.
      const index = Math.max(0, Math.min(outcome.index, sent.length));
      const stopped = sent[index];
      return { gone: sent.slice(0, index), refusals: new Map(stopped && [[stopped.id, { kind: "NotSent" }]]) };
    }
  }
}
