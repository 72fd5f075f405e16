import type { SendFailure } from "../../shared/core-port/messages.ts";

const PROGRESS_STEPS = 20;
/** An upload that has been moving for so long holds up none of its room's texts. While it stands still, so would they. */
const LONG_UPLOAD_MS = 10_000;
/** An upload moves from one sign of that to the next, but no longer than this. */
const MOVING_MS = 2000;
/** An upload that comes no further for so long may stand still for good. */
const STILL_MS = 30_000;
/** After this it is begun anew. The next one has twice the time: a slow homeserver may only have been taking it in. */
const STUCK_MS = 60_000;

interface UploadWatchOptions {
  /** How often the upload stood still before. */
  readonly stoodStill: number;
  /** Hears how far the file has come, a few times in all, and when it comes no further. */
  readonly show: (look: { readonly uploadPercent?: number; readonly failure: SendFailure | undefined }) => void;
  /** Hears that the upload takes long. */
  readonly onLong: () => void;
  /** Hears that it has stood still for too long. */
  readonly onStuck: () => void;
}

/** Watches a file on its way up, until `end` is called. */
export function watchUpload({ stoodStill, show, onLong, onStuck }: UploadWatchOptions) {
  let told = -1;
  let movedAt = Date.now();
  let movingMs = 0;
  const standing = setTimeout(() => {
    told = -1;
    show({ failure: { kind: "NoAnswer", message: "the upload stands still" } });
  }, STILL_MS);
  const stuck = new AbortController();
  const giveUp = (): void => {
    onStuck();
    stuck.abort();
  };
  const ending = setTimeout(giveUp, STUCK_MS * 2 ** stoodStill);
  return {
    /** Aborted where the upload has stood still for too long. */
    stuck: stuck.signal,
    onProgress(share: number): void {
      standing.refresh();
      ending.refresh();
      const now = Date.now();
      movingMs += Math.min(now - movedAt, MOVING_MS);
      movedAt = now;
      if (movingMs >= LONG_UPLOAD_MS) onLong();
      const percent = Math.floor(share * PROGRESS_STEPS) * (100 / PROGRESS_STEPS);
      if (percent === told) return;
      told = percent;
      show({ uploadPercent: percent, failure: undefined });
    },
    end(): void {
      clearTimeout(standing);
      clearTimeout(ending);
    },
  };
}
