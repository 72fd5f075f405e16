import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { mayWriteState, powersIn } from "../events/power-levels.ts";
import { texts } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import { type Errand, openErrands } from "../session/errands.ts";
import { whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { writeState } from "../sync/own-step.ts";
import { cameAbout } from "./arrivals.ts";
import type { RoomBook } from "./room-book.ts";
import { listsOf } from "./space-map.ts";

const log = new Logger("matrix-core/rooms/channel-moves");

const CHILD = "m.space.child";
const PARENT = "m.space.parent";
/** So long the sync may take to tell of what others did at the same moment. */
const SAME_MOMENT_MS = 2000;

interface Move {
  readonly channelId: string;
  readonly fromId: string;
  readonly toId: string;
}

/** Moves a channel from one place of its space to another. */
export function channelMoving(context: SessionContext, book: RoomBook) {
  const { rooms, userId, serverName, closing } = context;

  /** The place of a category, and of all others in its space. */
  const placesAround = (placeId: string): readonly string[] =>
    book.spaces.map(listsOf).find((places) => places.includes(placeId)) ?? [];
  const isListedBy = (placeId: string, channelId: string): boolean =>
    texts(rooms.contentIn(placeId, CHILD, channelId).via).length > 0;

  /** Whether somebody else has moved a channel to another place in the same moment, but later. */
  const isMovedOn = (channelId: string, toId: string): boolean => {
    const own = rooms.state(rooms.ensure(toId), CHILD, channelId);
    return placesAround(toId).some((placeId) => {
      const other = rooms.state(rooms.ensure(placeId), CHILD, channelId);
      if (!own || !other || other.sender === userId || !isListedBy(placeId, channelId)) return false;
      const laterMs = other.origin_server_ts - own.origin_server_ts;
      return Math.abs(laterMs) < SAME_MOMENT_MS && (laterMs || (other.event_id > own.event_id ? 1 : -1)) > 0;
    });
  };

  /**
   * The channel joins its new place before it leaves all others of its space: whatever fails, it stands somewhere, and in the end
   * where it was moved last.
   */
  const move = async (asked: Move, errand: Errand): Promise<void> => {
    const { channelId, toId } = asked;
    const by = errand.context;
    const isIn = (placeId: string): boolean => isListedBy(placeId, channelId);
    if (errand.cause === "Left" && !(await cameAbout(errand, book, () => isIn(toId)))) return;
    // An earlier move that was broken off may have left it in several.
    const places = [asked.fromId, ...placesAround(toId)].filter((id) => id !== toId);
    const [fromId = asked.fromId, ...others] = new Set(places.filter(isIn));
    const isLost = (): boolean => ![toId, ...places].some(isIn) && book.joined(channelId) !== undefined;
    // Somebody has moved it on since.
    if (errand.isBegun && !isIn(toId) && !isLost()) return;
    const from = book.entries.get(fromId)?.children?.find((child) => child.roomId === channelId);
    const via = from?.via ?? [serverName];
    const child = { via, ...(from?.isSuggested ? { suggested: true } : {}) };
    if (!isIn(toId)) await writeState(by, toId, CHILD, channelId, child);
    errand.begin();
    const leave = (placeId: string): Promise<string> => writeState(by, placeId, CHILD, channelId, {});
    await leave(fromId).catch(async (error: unknown) => {
      await whereRefusedForGood(() => leave(toId))(error);
      throw error;
    });
    const noteRefusal = (error: unknown): void => log.warn("a channel may stand in two places", { channelId, error });
    for (const id of others) await leave(id).then(() => undefined, whereRefusedForGood(noteRefusal));
    const lookAgain = async (): Promise<void> => {
      await pause(SAME_MOMENT_MS, closing);
      if (closing.aborted) return;
      // Somebody has moved it back while it had yet to leave its old place.
      if (isLost()) await writeState(by, fromId, CHILD, channelId, child);
      else if (isMovedOn(channelId, toId)) await leave(toId);
    };
    void lookAgain().catch(noteRefusal);
    const channel = rooms.numberOf(channelId);
    const powers = channel !== undefined && powersIn(rooms, channel);
    if (!powers || !mayWriteState(powers, userId, PARENT)) return;
    try {
      await writeState(by, channelId, PARENT, toId, { via: [serverName], canonical: true });
      for (const id of [fromId, ...others]) await writeState(by, channelId, PARENT, id, {});
    } catch (error) {
      log.debug("a moved channel could not name its new place", { channelId, error });
    }
  };
  const errands = openErrands<Move>(context, "channel-moves", {
    looksBack: true,
    about: ({ channelId }) => channelId,
    // Somebody may have moved it since, also back to where it was. Half a move is finished.
    stands: ({ channelId, fromId, toId }) =>
      [fromId, toId].map((id) => rooms.state(rooms.ensure(id), CHILD, channelId)?.event_id ?? null),
    isDecision: ({ channelId, toId }) => !isListedBy(toId, channelId),
    work: move,
  });

  return async (channelId: string, fromId: string, toId: string): Promise<void> => {
    if (fromId === toId) return;
    // In a category that somebody has taken out of the space meanwhile nobody would find the channel.
    if (!placesAround(toId).includes(fromId)) {
      throw new CoreError({ kind: "InvalidSetting", message: "the category is not in the space" });
    }
    await errands.run({ channelId, fromId, toId });
  };
}
