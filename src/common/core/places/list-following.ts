import type { Removal } from "../../../shared/core-port/rooms.ts";
import { Logger } from "../../../shared/log.ts";
import { timelineKeyOf } from "../../../shared/timeline-key.ts";
import type { Core } from "../core.ts";
import type { PageStores } from "../page-stores.ts";
import type { ReadableStore, Remover } from "../readable-store.ts";
import { hasWordsInHand, isInTheMiddle, writingsSoFar } from "../reader-input.ts";
import type { LeftTexts } from "../timeline/left-texts.ts";
import type { ChosenPlaceStore } from "./chosen-place-store.ts";
import { type ChosenPlace, isMissing } from "./open-room.ts";
import { HOME, placeName, placeOfListing } from "./places.ts";
import { askPlaceNow, isListPresent, listStoresOf, roomListsOf } from "./room-lists.ts";
import type { RoomOpener } from "./room-opener.ts";

const logger = new Logger("common/core/places/list-following");

/**
 * Has the open room keep up with the lists, and asks the core for the whereabouts of one that they lack. It tells who has put
 * the reader out of what they saw.
 */
export class ListFollowing {
  readonly #core: Core;
  readonly #chosenPlace: ChosenPlaceStore;
  readonly #leftTexts: LeftTexts;
  readonly #coming: RoomOpener["coming"];
  readonly #onRemoval: (removal: Removal) => void;
  readonly #followed = new Map<ReadableStore<unknown>, Remover>();
  #chosen: ChosenPlace | undefined;
  /** The reader asked for the open room, or has found it in its list. */
  #isSought = false;
  /** How much the reader had written when the room opened. */
  #writings = 0;
  /** The choice whose whereabouts the core is being asked for. */
  #asked: ChosenPlace | undefined;

  constructor(
    core: Core,
    { chosenPlace, leftTexts }: Pick<PageStores, "chosenPlace" | "leftTexts">,
    { coming }: Pick<RoomOpener, "coming">,
    onRemoval: (removal: Removal) => void,
  ) {
    this.#core = core;
    this.#chosenPlace = chosenPlace;
    this.#leftTexts = leftTexts;
    this.#coming = coming;
    this.#onRemoval = onRemoval;
  }

  /** Gives what stops it. */
  start(): Remover {
    const stop = this.#chosenPlace.subscribe(this.#look);
    this.#look();
    return () => {
      stop();
      for (const end of this.#followed.values()) end();
      this.#followed.clear();
      this.#chosen = undefined;
    };
  }

  readonly #look = (): void => {
    const chosen = this.#chosenPlace.snapshot();
    this.#follow([
      this.#core.setting("roomsPlacement"),
      this.#core.rail,
      ...listStoresOf(this.#core, chosen?.place ?? HOME),
    ]);
    if (chosen !== this.#chosen) {
      this.#chosen = chosen;
      this.#isSought = !chosen?.isLed;
      this.#writings = writingsSoFar();
      if (chosen?.roomId !== undefined) {
        const { place, roomId } = chosen;
        const room = this.#core.directMessages.snapshot()?.find((one) => one.roomId === roomId);
        // What was written for it before it was there: for the place, the room or the person.
        for (const asked of [placeName(place), roomId, room?.partnerId]) {
          const words = asked === undefined ? undefined : this.#leftTexts.writtenEarly(asked);
          // Whoever still waits writes on there, though the lists have led to the room already.
          if (words && words !== this.#coming.snapshot()?.words) this.#leftTexts.deliver(words, timelineKeyOf(roomId));
        }
      }
    }
    // Whoever explores is led nowhere: what lies under that is looked at again when they come back to it.
    if (!chosen || this.#chosenPlace.explore.snapshot()) return;
    this.#chosenPlace.decideAgain();
    // Where that led elsewhere, it was looked at already.
    if (chosen !== this.#chosen) return;
    if (!isMissing(roomListsOf(this.#core), chosen)) this.#isSought ||= isListPresent(this.#core, chosen.place);
    else if (chosen !== this.#asked) void this.#find(chosen);
  };

  #follow(lists: readonly ReadableStore<unknown>[]): void {
    for (const list of lists) if (!this.#followed.has(list)) this.#followed.set(list, list.subscribe(this.#look));
    for (const [list, stop] of this.#followed) {
      if (lists.includes(list)) continue;
      this.#followed.delete(list);
      stop();
    }
  }

  async #find(chosen: ChosenPlace): Promise<void> {
    const { place, roomId } = chosen;
    this.#asked = chosen;
    try {
      const [listing, shownIn] = await Promise.all([
        roomId === undefined ? undefined : this.#core.roomPlace(roomId),
        askPlaceNow(this.#core, place),
      ]);
      const room = listing && placeOfListing(listing, this.#core.setting("roomsPlacement").snapshot());
      const gone = place.kind === "Space" && shownIn.kind === "Home" ? place.spaceId : room ? undefined : roomId;
      const removal = gone === undefined ? undefined : await this.#core.removal(gone);
      if (chosen !== this.#chosen || this.#chosenPlace.explore.snapshot()) return;
      const isSought = this.#isSought;
      // Other words may be a draft that stood in the box before the reader came.
      const isWriting = hasWordsInHand() && (isSought || writingsSoFar() > this.#writings);
      const next = listing?.goesOnIn;
      if (roomId !== undefined && next !== undefined && (this.#leftTexts.handOn(roomId, next) || !isWriting)) {
        return this.#chosenPlace.goOnIn(place, next);
      }
      // Whoever is put out of what they see would write their next sentence wherever they are led, and so would those who were
      // writing as they left on another device.
      const isAtWriting = isWriting || (isSought && (removal !== undefined || isInTheMiddle()));
      this.#chosenPlace.decideAgain({ room, place: shownIn, isSought, isWriting: isAtWriting });
      if (removal) this.#onRemoval(removal);
    } catch (error) {
      logger.warn("the whereabouts of the open room could not be read", { place, roomId, error });
    } finally {
      if (chosen === this.#asked) this.#asked = undefined;
    }
  }
}
