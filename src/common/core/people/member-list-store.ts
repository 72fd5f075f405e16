/*
 * Keeps one room's member list current for the page by following it over the core. Opening a room
 * first leaves the one before, then passes through "Opening" to "Open" with the first list, and to
 * "Ended" if the core stops. A counter ties the callbacks to the opening that made them, so a late
 * list of a room that was left cannot replace the state of the next.
 */
import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { MemberGroups } from "../../../shared/core-port/people.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../core.ts";
import { withKeptParts } from "../kept-parts.ts";
import type { ReadableStore } from "../readable-store.ts";
import { Subscribers } from "../subscribers.ts";

const logger = new Logger("common/core/people/member-list-store");

type MemberListState =
  | { readonly kind: "Closed" }
  | { readonly kind: "Opening" | "Ended"; readonly roomId: RoomId }
  | { readonly kind: "Open"; readonly roomId: RoomId; readonly list: MemberGroups };

const CLOSED: MemberListState = { kind: "Closed" };

/** The members of the open room, followed from `open` to `close`. */
export class MemberListStore implements ReadableStore<MemberListState> {
  readonly #core: Core;
  readonly #subscribers = new Subscribers();
  #state = CLOSED;
  /** Moved on when a room is left, so that what still comes of it is dropped. */
  #opening = 0;
  #stop: (() => void) | undefined;
  readonly subscribe = this.#subscribers.add;

  constructor(core: Core) {
    this.#core = core;
  }

  readonly snapshot = (): MemberListState => this.#state;

  open(roomId: RoomId): void {
    this.#leave();
    const opening = this.#opening;
    // The follow may end before `followMembers` returns; its `stop` is then not kept.
    let isEnded = false;
    this.#set({ kind: "Opening", roomId });
    const stop = this.#core.followMembers(roomId, {
      list: (list) => {
        if (opening !== this.#opening) return;
        // The list before is handed on so that members who did not change stay the same objects
        // for the views.
        const before = this.#state.kind === "Open" ? this.#state.list : undefined;
        this.#set({ kind: "Open", roomId, list: withKeptParts(before, list) });
      },
      ended: (error) => {
        if (opening !== this.#opening) return;
        isEnded = true;
        this.#stop = undefined;
        if (error) logger.warn("the member list of a room ended", { roomId, error });
        this.#set({ kind: "Ended", roomId });
      },
    });
    // A subscriber told of "Opening" may itself open or close a room before the follow begins.
    // `#leave` had no `stop` to call then, so this follow is stopped here.
    if (opening !== this.#opening) stop();
    else if (!isEnded) this.#stop = stop;
  }

  close(): void {
    this.#leave();
    if (this.#state.kind !== "Closed") this.#set(CLOSED);
  }

  #leave(): void {
    // Counted before the stop, so that whatever stopping calls back is already out of date.
    this.#opening += 1;
    this.#stop?.();
    this.#stop = undefined;
  }

  #set(state: MemberListState): void {
    this.#state = state;
    this.#subscribers.notify();
  }
}
