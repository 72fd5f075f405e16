/*
 * Keeps the open rails on one shared placement. `follow` finds that placement, reading the kept
 * setting if none is known yet, and starts a follower on the session; `choose` saves a new one and
 * restarts the open followers with it. Once known, the placement is answered from memory, and a
 * choice is what changes it.
 */
import type { CoreApp, CoreSession, Follower } from "../../../matrix-core/interface.ts";
import type { Rail } from "../../../shared/core-port/rooms.ts";
import { type RoomsPlacement, SETTING_CHOICES } from "../../../shared/core-port/settings.ts";
import { Logger } from "../../../shared/log.ts";
import { kindOf } from "../rejection.ts";

const logger = new Logger("composition/core-host/rooms/rail-holder");

interface RailSink {
  rail(rail: Rail): void;
  end(): void;
}

interface OpenRail {
  readonly session: CoreSession;
  readonly sink: RailSink;
  /**
   * Replaced at each move, so closing must read it from here and not hold on to the first one.
   */
  follower: Follower;
}

/** Follows the rail for the page, and follows it again when the reader chooses where the rooms in no space go. */
export class RailHolder {
  readonly #app: CoreApp;
  readonly #open = new Set<OpenRail>();
  #placement: RoomsPlacement | undefined;

  constructor(app: CoreApp) {
    this.#app = app;
  }

  async follow(session: CoreSession, sink: RailSink): Promise<Follower> {
    const placement = await this.#findPlacement();
    const rail: OpenRail = { session, sink, follower: followRail(session, placement, sink) };
    this.#open.add(rail);
    return {
      close: () => {
        // `delete` gives false on a second close, or once a failed move has dropped the rail, so
        // its follower is not closed twice.
        if (this.#open.delete(rail)) rail.follower.close();
      },
    };
  }

  /** Keeps the placement and moves the rails to it. One that can't be kept for the next start holds for this run. */
  async choose(placement: RoomsPlacement, keep: () => Promise<void>): Promise<void> {
    try {
      await keep();
    } catch (error) {
      // Of the failures, just "Store" still moves the rails; the caller gets the error either way.
      if (kindOf(error) === "Store") this.#move(placement);
      throw error;
    }
    this.#move(placement);
  }

  async #findPlacement(): Promise<RoomsPlacement> {
    if (this.#placement !== undefined) return this.#placement;
    const kept = await this.#readKept();
    // A placement chosen meanwhile stands.
    this.#placement ??= kept;
    return this.#placement;
  }

  async #readKept(): Promise<RoomsPlacement> {
    try {
      return await this.#app.setting("roomsPlacement");
    } catch (error) {
      logger.warn("the kept placement could not be read, so the rail follows the default", { error });
      return SETTING_CHOICES.roomsPlacement[0];
    }
  }

  #move(placement: RoomsPlacement): void {
    this.#placement = placement;
    // A copy, since a rail that can't be followed again leaves the set within the loop.
    for (const rail of [...this.#open]) {
      // The old follower closes first, so that two don't feed the same sink.
      rail.follower.close();
      try {
        rail.follower = followRail(rail.session, placement, rail.sink);
      } catch (error) {
        logger.warn("the rail could not be followed again, so it ends", { error });
        this.#open.delete(rail);
        rail.sink.end();
      }
    }
  }
}

const followRail = (session: CoreSession, placement: RoomsPlacement, sink: RailSink): Follower =>
  session.followRail(placement, (rail) => sink.rail(rail));
