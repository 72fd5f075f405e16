import type { RoomId } from "../../shared/core-port/identifiers.ts";
import type { ReadableStore } from "./readable-store.ts";
import { ValueStore } from "./value-store.ts";

/** Something asked of a room's view, which may not be there yet. */
interface RoomRequest {
  readonly roomId: RoomId;
}

/** Holds one request until the room that it names takes it. */
export class MentionRequests<Request extends RoomRequest> implements ReadableStore<Request | undefined> {
  protected readonly waiting = new ValueStore<Request | undefined>(undefined);
  readonly subscribe = this.waiting.subscribe;
  readonly snapshot = this.waiting.snapshot;

  /** Puts a request in place of the one that waits. */
  ask(request: Request): void {
    this.waiting.set(request);
  }

  /** The waiting request, if it is for this room; it waits no longer then. */
  take(roomId: RoomId): Request | undefined {
    const request = this.snapshot();
    if (request?.roomId !== roomId) return undefined;
    this.waiting.set(undefined);
    return request;
  }
}

/** Holds what an opened room is asked for until it takes that: an opening that asks for nothing clears what waits. */
export class OpeningRequests<Request extends RoomRequest> extends MentionRequests<Request> {
  override ask(request: Request | undefined): void {
    this.waiting.set(request);
  }
}
