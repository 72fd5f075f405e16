import { Logger } from "../../shared/log.ts";
import type { Questions } from "../session/homeserver.ts";

const log = new Logger("matrix-core/composer/typing-notice");

/** How long a notice stands by itself, and after what time one that is still true is said again. */
const STANDS_MS = 30_000;
const AGAIN_MS = 20_000;

/** Tells a room that the reader types. The page says it at every change; for the homeserver that is throttled. */
export function typingNoticeIn(homeserver: Questions, roomId: string) {
  let since: number | undefined;
  const set = async (on: boolean): Promise<void> => {
    const now = performance.now();
    if (on ? since !== undefined && now - since < AGAIN_MS : since === undefined) return;
    since = on ? now : undefined;
    await homeserver.typing(roomId, on, STANDS_MS);
  };
  return {
    set,
    /** The reader sends what they typed. */
    end(): void {
      set(false).catch((error: unknown) => {
        log.debug("a typing notice could not be taken back", { roomId, error });
      });
    },
  };
}
