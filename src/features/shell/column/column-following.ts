import type { OpeningRequests } from "../../../common/core/opening-requests.ts";
import type { ChosenPlace } from "../../../common/core/places/open-room.ts";
import type { Jump, RoomOpener, ThreadToOpen } from "../../../common/core/places/room-opener.ts";
import type { ReadableStore } from "../../../common/core/readable-store.ts";
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import { type ColumnState, inRoom, withThread } from "./column-state.ts";

type Change = (change: (state: ColumnState) => ColumnState) => void;

/** Keeps the right column with the open room, and opens in it the threads that openings ask for. */
export class ColumnFollowing {
  readonly #chosen: ReadableStore<ChosenPlace | undefined>;
  readonly #threads: OpeningRequests<ThreadToOpen>;
  readonly #opener: Pick<RoomOpener, "openMessage">;
  readonly #change: Change;
  /** The jump into a result of another room that is under way. */
  #resultJump: { readonly roomId: RoomId } | undefined;

  constructor(
    chosen: ReadableStore<ChosenPlace | undefined>,
    threads: OpeningRequests<ThreadToOpen>,
    opener: Pick<RoomOpener, "openMessage">,
    change: Change,
  ) {
    this.#chosen = chosen;
    this.#threads = threads;
    this.#opener = opener;
    this.#change = change;
  }

  /** Gives what stops it. */
  start(): () => void {
    let shown = this.#chosen.snapshot()?.roomId;
    const follow = (): void => {
      const roomId = this.#chosen.snapshot()?.roomId;
      const isJump = roomId !== undefined && roomId !== shown && this.#resultJump?.roomId === roomId;
      if (roomId !== shown) this.#resultJump = undefined;
      shown = roomId;
      this.#change((state) => inRoom(state, roomId, isJump ? "ResultJump" : "Other"));
      const thread = roomId === undefined ? undefined : this.#threads.take(roomId);
      if (thread) this.#change((state) => withThread(state, thread));
    };
    const ends = [this.#chosen.subscribe(follow), this.#threads.subscribe(follow)];
    follow();
    return () => {
      for (const end of ends) end();
    };
  }

  /** Opens the message to which the panel leads. Results follow into its room, unless that can't be opened. */
  async jumpFromPanel(message: Jump): Promise<void> {
    const { roomId } = message;
    const jump = { roomId };
    if (this.#chosen.snapshot()?.roomId !== roomId) this.#resultJump = jump;
    const opened = await this.#opener.openMessage(message);
    if (!opened && this.#resultJump === jump) this.#resultJump = undefined;
  }
}
