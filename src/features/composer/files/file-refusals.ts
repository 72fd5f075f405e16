import { tooLargeText } from "../../../common/controls/files/too-large.ts";
import type { FileRefusal, StagedTile } from "../../../common/core/timeline/staged-files-store.ts";
import type { OversizedFile } from "../../../shared/core-port/composing.ts";

/** Why a file did not go, in words that follow its name. */
export function fileRefusalText(refusal: FileRefusal): string {
  if (refusal.kind === "NotSent") return "the file could not be sent";
  return tooLargeText(refusal);
}

/** The refusals of the sent tiles that are over the limit, by tile id. */
export function refusalsOfOversized(
  sent: readonly StagedTile[],
  oversized: readonly OversizedFile[],
  limit: number,
): ReadonlyMap<number, FileRefusal> {
  return new Map(
    oversized.flatMap(({ index, size }) => {
      const tile = sent[index];
      return tile ? [[tile.id, { kind: "TooLarge", size, limit }]] : [];
    }),
  );
}
