import type { Core } from "../../../common/core/core.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import { ValueStore } from "../../../common/core/value-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/timeline/row/quick-reactions");

const QUICK_REACTION_COUNT = 4;
/** The toolbar of a message has room for fewer than its menu. */
export const TOOLBAR_REACTION_COUNT = QUICK_REACTION_COUNT - 1;

/** The reactions that the reader is likely to choose, as the core ranks them; none until they have been read. */
export class QuickReactions implements ReadableStore<readonly string[]> {
  readonly #core: Pick<Core, "quickReactions">;
  readonly #roomId: RoomId;
  readonly #reactions = new ValueStore<readonly string[]>([]);
  #asked = 0;
  readonly subscribe = this.#reactions.subscribe;
  readonly snapshot = this.#reactions.snapshot;

  constructor(core: Pick<Core, "quickReactions">, roomId: RoomId) {
    this.#core = core;
    this.#roomId = roomId;
  }

  /** Reads them anew. The last asking wins. */
  read(): void {
    this.#asked += 1;
    const asked = this.#asked;
    this.#core.quickReactions(QUICK_REACTION_COUNT).then(
      (reactions) => {
        if (asked === this.#asked) this.#reactions.set(reactions);
      },
      (error: unknown) => logger.warn("the quick reactions could not be read", { roomId: this.#roomId, error }),
    );
  }
}
