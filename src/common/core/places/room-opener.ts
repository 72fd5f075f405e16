import type { EventId, RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import type { Core } from "../core.ts";
import type { OpeningRequests } from "../opening-requests.ts";
import type { ChosenPlaceStore } from "./chosen-place-store.ts";
import { placeWith } from "./open-room.ts";
import { HOME } from "./places.ts";
import { askPlaceOf, roomListsOf } from "./room-lists.ts";
import { stillShown, stillThere } from "./still-there.ts";

const logger = new Logger("common/core/places/room-opener");

/** A message for an opened room's list to go to, or for that of its thread. */
export interface Jump extends TimelineKey {
  readonly eventId: EventId;
}

/** A thread to open beside its room. */
export interface ThreadToOpen {
  readonly roomId: RoomId;
  readonly threadRootId: EventId;
}

/**
 * Opens rooms from anywhere but the channel lists, each in the place where the lists show it. The latest wins, and a
 * reader who has gone elsewhere meanwhile stays there. No opening fails: it gives whether the room was chosen.
 */
export class RoomOpener {
  readonly #core: Core;
  readonly #chosen: ChosenPlaceStore;
  readonly #jumps: OpeningRequests<Jump>;
  readonly #threads: OpeningRequests<ThreadToOpen>;

  constructor(
    core: Core,
    chosen: ChosenPlaceStore,
    jumps: OpeningRequests<Jump>,
    threads: OpeningRequests<ThreadToOpen>,
  ) {
    this.#core = core;
    this.#chosen = chosen;
    this.#jumps = jumps;
    this.#threads = threads;
  }

  /** Opens a room, at an event where one is given. Whoever knows the room's space says so. */
  open(roomId: RoomId, eventId?: EventId, spaceId?: SpaceId): Promise<boolean> {
    return this.#open(roomId, eventId === undefined ? undefined : { roomId, eventId }, undefined, spaceId);
  }

  /** Opens a message where it stands: in its room, or in a thread beside that. */
  openMessage(message: Jump): Promise<boolean> {
    const { roomId, threadRootId } = message;
    const thread = threadRootId === undefined ? undefined : { roomId, threadRootId };
    return this.#open(roomId, message, thread, undefined);
  }

  /** Opens a thread beside its room. */
  openThread(thread: ThreadToOpen, spaceId?: SpaceId): Promise<boolean> {
    return this.#open(thread.roomId, undefined, thread, spaceId);
  }

  /**
   * For a room that has to be waited for. Taken when the reader asks, the function opens the room once it is there,
   * by the rule of `stillThere`:
   *
   *     const open = opener.later();
   *     await open(await core.openDirectMessage(userId));
   */
  later(): (roomId: RoomId) => Promise<boolean> {
    const isStillThere = stillThere(this.#chosen);
    return async (roomId) => isStillThere() && this.open(roomId);
  }

  /** Opens at once where the place is known: what the reader types next would go into the room that they left. */
  async #open(
    roomId: RoomId,
    jump: Jump | undefined,
    thread: ThreadToOpen | undefined,
    spaceId: SpaceId | undefined,
  ): Promise<boolean> {
    const isStillShown = stillShown(this.#chosen);
    const told: Place | undefined = spaceId === undefined ? undefined : { kind: "Space", spaceId };
    const known = placeWith(roomListsOf(this.#core), roomId, this.#chosen.snapshot()?.place ?? HOME);
    const place = known ?? told ?? (await this.#askPlaceOf(roomId));
    if (!isStillShown() || !place) return false;
    this.#jumps.ask(jump);
    this.#threads.ask(thread);
    // A record of its own, by which the rail goes to the place though it may be the one shown already.
    this.#chosen.chooseRoomIn({ ...place }, roomId);
    return true;
  }

  async #askPlaceOf(roomId: RoomId): Promise<Place | undefined> {
    try {
      const place = await askPlaceOf(this.#core, roomId);
      if (place) return place;
      logger.info("a room the lists hold nowhere stays closed", { roomId });
    } catch (error) {
      logger.warn("where the lists show a room could not be read", { roomId, error });
    }
    return undefined;
  }
}
