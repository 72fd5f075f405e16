import type { EventId, RoomId, SpaceId } from "../../../shared/core-port/identifiers.ts";
import type { JoinedRoom, Place } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import { type TimelineKey, timelineKeyOf } from "../../../shared/timeline-key.ts";
import { betweenWords } from "../composing.ts";
import type { Core } from "../core.ts";
import type { OpeningRequests } from "../opening-requests.ts";
import type { ReadableStore } from "../readable-store.ts";
import { isInDialog, writingElsewhere } from "../reader-input.ts";
import { followUser } from "../signed-in-user.ts";
import { Subscribers } from "../subscribers.ts";
import type { LeftTexts } from "../timeline/left-texts.ts";
import { ValueStore } from "../value-store.ts";
import type { ChosenPlaceStore } from "./chosen-place-store.ts";
import { placeWith } from "./open-room.ts";
import { HOME } from "./places.ts";
import { askPlaceOf, roomListsOf } from "./room-lists.ts";
import { noteAsk } from "./still-there.ts";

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
  /** How its message box will name it, where that is known. */
  readonly address: string | undefined;
  /** What the reader writes for it meanwhile. */
  readonly words: ValueStore<string>;
  readonly hasFailed: ValueStore<boolean>;
  /** What had the keyboard as the reader asked for it, where they go on if they stay. */
  readonly askedFrom: Element | null;
}

/** What is known beforehand of a room or space that is to come. */
interface Expected {
  /** Names what the reader asks for: whoever does so again goes on with their words, which are for nobody else. */
  readonly asked?: string;
  /** How its message box will name it. */
  readonly address?: string;
  /** What the reader writes for it, where whoever asks takes the words back if it comes to nothing. */
  readonly words?: ValueStore<string>;
  /** The space that lists the room. */
  readonly spaceId?: SpaceId;
}

/** What an opened room is to show: its newest messages where this is empty. */
interface Wanted {
  readonly jump?: Jump | undefined;
  readonly thread?: ThreadToOpen | undefined;
}

/** So often it is looked whether a reader who writes elsewhere has ended that. */
const LOOK_MS = 50;

/**
 * Opens rooms from anywhere but the channel lists, each in the place where the lists show it. The latest wins.
 *
 * From the moment that the reader asks for a room, what they write is for that room. Where it has to be waited for, `coming`
 * takes the words until it opens. That ends by the reader alone, who chooses another room or stays where they are: no answer
 * and no change of the lists gives the keyboard back to the room that they meant to leave.
 */
export class RoomOpener {
  readonly #core: Core;
  readonly #chosen: ChosenPlaceStore;
  readonly #jumps: OpeningRequests<Jump>;
  readonly #threads: OpeningRequests<ThreadToOpen>;
  readonly #leftTexts: LeftTexts;
  /** What the reader waits for, since which of their choices. */
  #wait: { readonly for: ComingRoom; readonly since: number; readonly isExploring: boolean } | undefined;
  /** What is being made or joined, by what the reader asked for. */
  readonly #making = new Map<string, ComingRoom>();
  readonly #readers: Subscribers;
  readonly coming: ReadableStore<ComingRoom | undefined>;
  readonly close: () => void;
  /** What the reader gave up waiting for last. */
  stayedFrom: ComingRoom | undefined;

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
    this.close = followUser(core.account, () => {
      this.#wait = undefined;
      this.#making.clear();
    });
    this.#readers = new Subscribers(() => chosen.subscribe(() => this.#readers.notify()));
    this.coming = {
      subscribe: this.#readers.add,
      snapshot: () => {
        const isOver = this.#wait?.since !== chosen.choices || this.#wait.isExploring !== chosen.explore.snapshot();
        return isOver ? undefined : this.#wait?.for;
      },
    };
  }

  /** Opens a room, at an event where one is given. Whoever knows the room's space says so. */
  open(roomId: RoomId, eventId?: EventId, spaceId?: SpaceId): Promise<boolean> {
    return this.#open(roomId, eventId === undefined ? {} : { jump: { roomId, eventId } }, spaceId);
  }

  /** Opens a message where it stands: in its room, or in a thread beside that. */
  openMessage(jump: Jump): Promise<boolean> {
    const { roomId, threadRootId } = jump;
    return this.#open(roomId, { jump, thread: threadRootId === undefined ? undefined : { roomId, threadRootId } });
  }

  /** Opens a thread beside its room. */
  openThread(thread: ThreadToOpen, spaceId?: SpaceId): Promise<boolean> {
    return this.#open(thread.roomId, { thread }, spaceId);
  }

  /**
   * Opens what the reader asks for, which many homeservers take some seconds to make or join; gives whether it did. A space
   * shows the room last open in it, else its first channel. Fails as `making` does, which gives nothing where there is nothing
   * to open.
   */
  async openMade(making: Promise<RoomId | JoinedRoom | undefined>, expected: Expected = {}): Promise<boolean> {
    return this.#openMade(making, expected, {});
  }

  /** `openMade` for a dialogue that tells afterwards what it has made, or that it came to nothing. */
  readonly later = (expected?: Expected): ((made: JoinedRoom | undefined) => Promise<boolean>) => {
    const making = Promise.withResolvers<JoinedRoom>();
    const opening = this.openMade(making.promise, expected).catch(() => false);
    const coming = this.coming.snapshot();
    return (made) => {
      if (made) making.resolve(made);
      else making.reject(new Error("it came to nothing"));
      // Nobody writes in a room under a dialogue that shows what has failed, and whoever closes one stays where they are.
      if (!made && coming === this.coming.snapshot()) this.stay();
      return opening;
    };
  };

  /** Has the reader wait again for what they asked for before, if that is still under way. */
  waitAgain(asked: string): void {
    const coming = this.#making.get(asked);
    if (coming) this.#waitFor(coming);
  }

  /** The reader goes on where they are. What they have written for another room waits for that. */
  readonly stay = (): void => {
    this.stayedFrom = this.coming.snapshot();
    if (this.#wait) this.#waitFor(undefined);
  };

  /** Opens at once where the place is known. */
  async #open(roomId: RoomId, wanted: Wanted, spaceId?: SpaceId): Promise<boolean> {
    const place = this.#placeOf(roomId, spaceId);
    if (!place) await new Promise<void>(betweenWords);
    // What is written for a thread is not for its room.
    if (!place) return this.#openMade(Promise.resolve(roomId), wanted.thread ? {} : { asked: roomId }, wanted);
    this.#choose(place, roomId, wanted);
    return true;
  }

  async #openMade(
    making: Promise<RoomId | JoinedRoom | undefined>,
    { asked, address, words = this.#wordsFor(asked), spaceId }: Expected,
    wanted: Wanted,
  ): Promise<boolean> {
    const askedFrom = this.coming.snapshot()?.askedFrom ?? document.activeElement;
    const coming: ComingRoom = { address, words, hasFailed: new ValueStore(false), askedFrom };
    const isAwaited = (): boolean => this.coming.snapshot() === coming;
    const writesElsewhere = writingElsewhere();
    this.#waitFor(coming);
    if (asked !== undefined) this.#making.set(asked, coming);
    try {
      const made = await making;
      if (made === undefined) {
        if (isAwaited()) this.stay();
        return false;
      }
      const { roomId, isSpace } = typeof made === "string" ? { roomId: made, isSpace: false } : made;
      const asksPlace = !isSpace && isAwaited();
      const place = asksPlace ? (this.#placeOf(roomId, spaceId) ?? (await this.#askPlaceOf(roomId))) : undefined;
      await new Promise<void>(betweenWords);
      // They come back from there to what they asked for.
      while (isAwaited() && writesElsewhere()) await new Promise((later) => setTimeout(later, LOOK_MS));
      const isOpening = isAwaited() && (isSpace || place !== undefined);
      if (isOpening && place) this.#choose(place, roomId, wanted);
      else if (isOpening) this.#chosen.choosePlace({ kind: "Space", spaceId: roomId as SpaceId });
      coming.hasFailed.set(!isOpening);
      const deliver = (): void => this.#leftTexts.deliver(words, timelineKeyOf(roomId, wanted.thread?.threadRootId));
      // Those for a space wait for the channel that opens there.
      if (!isSpace) this.#onceOver(coming, deliver);
      return isOpening;
    } catch (error) {
      // Nobody writes in a room under a dialogue, which shows what has failed.
      if (isAwaited() && words.snapshot() === "" && isInDialog()) this.stay();
      else coming.hasFailed.set(true);
      throw error;
    } finally {
      if (asked !== undefined && this.#making.get(asked) === coming) this.#making.delete(asked);
    }
  }

  /** Acts once the reader waits for it no more. */
  #onceOver(coming: ComingRoom, act: () => void): void {
    if (this.coming.snapshot() !== coming) {
      act();
      return;
    }
    const stop = this.coming.subscribe(() => {
      if (this.coming.snapshot() === coming) return;
      stop();
      act();
    });
  }

  readonly #wordsFor = (asked: string | undefined): ValueStore<string> =>
    asked === undefined ? new ValueStore("") : this.#leftTexts.early(asked);

  #waitFor(coming: ComingRoom | undefined): void {
    if (coming) noteAsk();
    const { choices, explore } = this.#chosen;
    this.#wait = coming && { for: coming, since: choices, isExploring: explore.snapshot() };
    this.#readers.notify();
  }

  #choose(place: Place, roomId: RoomId, { jump, thread }: Wanted): void {
    this.#jumps.ask(jump);
    this.#threads.ask(thread);
    // A record of its own, by which the rail goes to the place though it may be the one shown already.
    this.#chosen.chooseRoomIn({ ...place }, roomId, thread !== undefined);
  }

  /** The place that shows a room, where that is known here. */
  #placeOf(roomId: RoomId, spaceId: SpaceId | undefined): Place | undefined {
    const known = placeWith(roomListsOf(this.#core), roomId, this.#chosen.snapshot()?.place ?? HOME);
    return known ?? (spaceId === undefined ? undefined : { kind: "Space", spaceId });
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
