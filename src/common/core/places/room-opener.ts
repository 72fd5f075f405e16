import type { EventId, RoomId, SpaceId, UserId } from "../../../shared/core-port/identifiers.ts";
import type { JoinedRoom, Place } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import type { TimelineKey } from "../../../shared/timeline-key.ts";
import { betweenWords } from "../composing.ts";
import type { Core } from "../core.ts";
import type { OpeningRequests } from "../opening-requests.ts";
import type { ReadableStore } from "../readable-store.ts";
import { writesForComing } from "../reader-input.ts";
import { Subscribers } from "../subscribers.ts";
import type { LeftTexts } from "../timeline/left-texts.ts";
import { ValueStore } from "../value-store.ts";
import type { ChosenPlaceStore } from "./chosen-place-store.ts";
import { type ChosenPlace, placeWith } from "./open-room.ts";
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

/** A room or space that the reader waits for: the homeserver has yet to make it, or to let them in. */
export interface ComingRoom {
  /** Where they are meanwhile. With their next choice they wait no more. */
  choice: ChosenPlace | undefined;
  /** How its message box will name it, where that is known. */
  readonly address: string | undefined;
  /** What the reader writes for it meanwhile. */
  readonly words: ValueStore<string>;
  readonly hasFailed: ValueStore<boolean>;
}

/** What is known beforehand of a room or space that is to come. */
interface Expected {
  /** Names what the reader asks for: whoever does so again goes on with their words, which are for nobody else. */
  readonly asked?: RoomId | UserId;
  /** How its message box will name it. */
  readonly address?: string;
  /** What the reader writes for it, where whoever asks takes the words back if it comes to nothing. */
  readonly words?: ValueStore<string>;
  readonly isSpace?: boolean;
  /** The space that lists the room. */
  readonly spaceId?: SpaceId;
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
  readonly #leftTexts: LeftTexts;
  #coming: ComingRoom | undefined;
  readonly #comingReaders: Subscribers;
  /** What the reader waits for. They write nothing for the room that is still open until they stay there after all. */
  readonly coming: ReadableStore<ComingRoom | undefined>;

  constructor(
    core: Core,
    chosen: ChosenPlaceStore,
    jumps: OpeningRequests<Jump>,
    threads: OpeningRequests<ThreadToOpen>,
    leftTexts: LeftTexts,
  ) {
    this.#core = core;
    this.#chosen = chosen;
    this.#jumps = jumps;
    this.#threads = threads;
    this.#leftTexts = leftTexts;
    this.#comingReaders = new Subscribers(() => chosen.subscribe(() => this.#comingReaders.notify()));
    this.coming = {
      subscribe: this.#comingReaders.add,
      snapshot: () => (this.#coming?.choice === chosen.snapshot() ? this.#coming : undefined),
    };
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
   * For a room or space that has to be waited for. Taken when the reader asks, the function takes them there once it is
   * there, by the rule of `stillThere`. A space shows the room last open in it, else its first channel:
   *
   *     const land = opener.later();
   *     await land(await core.joinRoom(address));
   */
  readonly later = (spaceId?: SpaceId): ((joined: JoinedRoom) => Promise<boolean>) => {
    const isStillThere = stillThere(this.#chosen);
    return async (joined) => isStillThere() && this.#land(joined, spaceId);
  };

  /**
   * Does the same for what the reader asks for by a press on a person or in a list, which many homeservers take some
   * seconds to make or join. What they write meanwhile holds them back from nothing, and stands in its message box then.
   */
  async openMade(
    making: Promise<RoomId | undefined>,
    {
      asked,
      address,
      words = asked === undefined ? new ValueStore("") : this.#leftTexts.early(asked),
      isSpace = false,
      spaceId,
    }: Expected = {},
  ): Promise<boolean> {
    const coming: ComingRoom = { choice: this.#chosen.snapshot(), address, words, hasFailed: new ValueStore(false) };
    const isAwaited = (): boolean => this.coming.snapshot() === coming;
    const isStillThere = stillThere(this.#chosen);
    this.#waitFor(coming);
    let made: RoomId | undefined;
    try {
      made = await making;
    } catch (error) {
      if (words.snapshot().trim() !== "") coming.hasFailed.set(true);
      else if (isAwaited()) this.stay();
      throw error;
    }
    await new Promise<void>(betweenWords);
    // Whoever has turned to another field meanwhile, and back, would go on in the room that they leave.
    const isMeant = isAwaited() && (writesForComing() || isStillThere());
    const isThere = made !== undefined && isMeant && (await this.#land({ roomId: made, isSpace }, spaceId));
    if (isAwaited()) this.stay();
    // Those for a space wait for the channel that opens there.
    if (made !== undefined && !isSpace) this.#leftTexts.deliver(words, made);
    return isThere;
  }

  /** The reader goes on where they are. What they have written for another room waits for that. */
  readonly stay = (): void => this.#waitFor(undefined);

  /** Has the reader wait on where something leads them that they haven't chosen. */
  waitOn(lead: () => void): void {
    const coming = this.coming.snapshot();
    lead();
    if (!coming) return;
    coming.choice = this.#chosen.snapshot();
    this.#comingReaders.notify();
  }

  async #land({ roomId, isSpace }: JoinedRoom, spaceId: SpaceId | undefined): Promise<boolean> {
    if (!isSpace) return this.open(roomId, undefined, spaceId);
    this.#chosen.choosePlace({ kind: "Space", spaceId: roomId as SpaceId });
    return true;
  }

  #waitFor(coming: ComingRoom | undefined): void {
    this.#coming = coming;
    this.#comingReaders.notify();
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
