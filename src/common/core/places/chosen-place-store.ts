import type { RoomId } from "../../../shared/core-port/identifiers.ts";
import type { Place } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import type { Core } from "../core.ts";
import type { RememberedPlaces } from "../page-records.ts";
import type { ReadableStore } from "../readable-store.ts";
import { isInTheMiddle } from "../reader-input.ts";
import { Subscribers } from "../subscribers.ts";
import { ExploreShown } from "./explore-shown.ts";
import { type ChosenPlace, lastOpenIn, openRoom, type Whereabouts } from "./open-room.ts";
import { HOME, isSamePlace, roomOf, withoutRoom, withRoom } from "./places.ts";
import { roomListsOf } from "./room-lists.ts";

const logger = new Logger("common/core/places/chosen-place-store");

const FIRST_RUN: RememberedPlaces = { shown: HOME, spaceRooms: new Map() };

/**
 * The place that the workspace shows and the room open in it, as `openRoom` decides it; none until the remembered places
 * are read. Every choice shows at once and stands, also when the core can't keep it.
 */
export class ChosenPlaceStore implements ReadableStore<ChosenPlace | undefined> {
  readonly #core: Core;
  /** What the core remembers, with every choice since. */
  #remembered: RememberedPlaces | undefined;
  #chosen: ChosenPlace | undefined;
  readonly #subscribers = new Subscribers<RememberedPlaces>(
    (arrived) => this.#readRemembered(arrived),
    (places) => {
      const since = this.#remembered;
      if (!since) {
        const roomId = roomOf(places, places.shown);
        return this.#show({ place: places.shown, ...(roomId !== undefined && { roomId }) }, places);
      }
      // What was chosen before they arrived is newer than they are.
      this.#remembered = { ...places, ...since, spaceRooms: new Map([...places.spaceRooms, ...since.spaceRooms]) };
    },
    () => {
      this.#remembered = undefined;
      this.#chosen = undefined;
    },
  );
  readonly subscribe = this.#subscribers.add;
  /** How often the reader has chosen where to be. What leads them elsewhere by itself doesn't count. */
  choices = 0;
  readonly explore = new ExploreShown(this);

  constructor(core: Core) {
    this.#core = core;
  }

  readonly snapshot = (): ChosenPlace | undefined => this.#chosen;

  /** Goes to a place, and there to the room last open in it, else to its first. */
  choosePlace(place: Place): void {
    this.#choose(lastOpenIn(this.#places(), place));
  }

  /** Goes to where the invitations stand. No conversation is open there: its box would take the words for the inviter. */
  showInvitations(): void {
    this.#choose({ place: HOME });
  }

  /** Opens a room in the place shown. */
  chooseRoom(roomId: RoomId): void {
    this.chooseRoomIn(this.#places().shown, roomId);
  }

  /** Goes to a place and opens a room there, or a thread of it that is asked for beside this. */
  chooseRoomIn(place: Place, roomId: RoomId, hasThread = false): void {
    const isAgain = this.#chosen?.roomId === roomId && !hasThread;
    this.#choose({ place, roomId, ...(isAgain && { isAgain }) });
  }

  /** Closes the open room: on Home the Friends page shows, elsewhere the first of the other rooms opens. */
  dropRoom(): void {
    const left = this.#chosen?.roomId;
    this.#choose({ place: this.#places().shown, ...(left !== undefined && { left }) });
  }

  /** Opens the room in which the open one goes on. */
  goOnIn(place: Place, roomId: RoomId): void {
    this.#lead({ place, roomId });
  }

  /** Moves on from a room or space that the reader has left, if they still see it. */
  openAfterLeaving(left: RoomId): void {
    if (!this.#chosen || this.explore.snapshot()) return;
    const { place, roomId } = this.#chosen;
    const isSpace = place.kind === "Space" && place.spaceId === left;
    if (roomId !== left && !isSpace) return;
    // The rest of a sentence would go to other people.
    if (isInTheMiddle()) this.#lead({ place: HOME });
    else this.#lead(isSpace ? lastOpenIn(this.#places(), HOME) : { place, left });
  }

  /** Decides anew which room is open: the lists have changed, or the core has told what they lack. */
  decideAgain(whereabouts?: Whereabouts): void {
    if (!this.#chosen) return;
    const { place, roomId } = this.#chosen;
    // Whoever comes back to the place looks for no room that is gone.
    const isGone = roomId !== undefined && whereabouts !== undefined && !whereabouts.room;
    if (isGone && this.#remembered) this.#remembered = withoutRoom(this.#remembered, place);
    const chosen = openRoom(roomListsOf(this.#core), this.#chosen, this.#places(), whereabouts);
    if (chosen !== this.#chosen) this.#open(chosen);
  }

  #places(): RememberedPlaces {
    return this.#remembered ?? FIRST_RUN;
  }

  #choose(choice: ChosenPlace): void {
    this.choices += 1;
    this.#lead(choice);
  }

  #lead(choice: ChosenPlace): void {
    this.#open(openRoom(roomListsOf(this.#core), choice, this.#places()));
  }

  #open(chosen: ChosenPlace): void {
    const before = this.#remembered;
    const { place, roomId } = chosen;
    const places = { ...this.#places(), shown: place };
    this.#show(chosen, roomId === undefined ? withoutRoom(places, place) : withRoom(places, place, roomId));
    void this.#keep(chosen, before);
  }

  #show(chosen: ChosenPlace, remembered: RememberedPlaces): void {
    this.#remembered = remembered;
    this.#chosen = chosen;
    this.#subscribers.notify();
  }

  /** Has the next start open here. The core knows on which room a place opens by itself. */
  async #keep({ place, roomId, isLed }: ChosenPlace, before: RememberedPlaces | undefined): Promise<void> {
    const lastOpen = before && roomOf(before, place);
    const isElsewhere = !before || !isSamePlace(before.shown, place);
    const isClosed = roomId === undefined && place.kind === "Home" && lastOpen !== undefined;
    try {
      // All at once: a later choice must not get between them.
      await Promise.all([
        isElsewhere && this.#core.rememberPlace(place),
        isClosed && this.#core.forgetHomeRoom(),
        roomId !== undefined && (!isLed || roomId !== lastOpen) && this.#core.rememberRoom(place, roomId),
      ]);
    } catch (error) {
      logger.warn("what is open could not be remembered", { place, roomId, error });
    }
  }

  #readRemembered(arrived: (places: RememberedPlaces) => void): () => void {
    let isOpen = true;
    const hand = (places: RememberedPlaces): void => {
      if (isOpen) arrived(places);
    };
    this.#core.rememberedPlaces().then(hand, (error) => {
      logger.warn("the remembered places could not be read", { error });
      hand(FIRST_RUN);
    });
    return () => {
      isOpen = false;
    };
  }
}
