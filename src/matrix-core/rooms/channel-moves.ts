import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { mayWriteState, powersIn } from "../events/power-levels.ts";
import { texts } from "../matrix-event.ts";
import { pause } from "../pause.ts";
import { type Errand, notedErrands, openErrands } from "../session/errands.ts";
import { whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { writeState } from "../sync/own-step.ts";
import { cameAbout } from "./arrivals.ts";
import type { RoomBook } from "./room-book.ts";
import { listsOf } from "./space-map.ts";

const log = new Logger("matrix-core/rooms/channel-moves");

const MOVES = "channel-moves";
const CHILD = "m.space.child";
const PARENT = "m.space.parent";
/** So long the sync may take to tell of what others did at the same moment. */
const SAME_MOMENT_MS = 2000;

interface Move {
  readonly channelId: string;
  readonly fromId: string;
  readonly toId: string;
  /** Where moves that this one takes the place of may have left it, too. */
  readonly otherIds?: readonly string[];
}

/** Moves a channel from one place of its space to another. */
export function channelMoving(context: SessionContext, book: RoomBook) {
  const { rooms, userId, serverName, closing } = context;

  /** The place of a category, and of all others in its space. */
  const placesAround = (placeId: string): readonly string[] =>
    book.spaces.map(listsOf).find((places) => places.includes(placeId)) ?? [];
  const isListedBy = (placeId: string, channelId: string): boolean =>
    texts(rooms.contentIn(placeId, CHILD, channelId).via).length > 0;

  /** Takes a channel out of its new place where somebody else has moved it to another one in the same moment, but later. */
  const standOnce = async ({ context: by }: Errand, channelId: string, toId: string): Promise<void> => {
    await pause(SAME_MOMENT_MS, closing);
    const own = rooms.state(rooms.ensure(toId), CHILD, channelId);
    const isLater = (placeId: string): boolean => {
      const other = rooms.state(rooms.ensure(placeId), CHILD, channelId);
      if (!own || !other || other.sender === userId || !isListedBy(placeId, channelId)) return false;
      const laterMs = other.origin_server_ts - own.origin_server_ts;
      return Math.abs(laterMs) < SAME_MOMENT_MS && (laterMs || (other.event_id > own.event_id ? 1 : -1)) > 0;
    };
    if (closing.aborted || !placesAround(toId).some((id) => id !== toId && isLater(id))) return;
    await writeState(by, toId, CHILD, channelId, {}).catch((error: unknown) => {
      log.warn("a channel stands in two places", { channelId, error });
    });
  };

  /** The channel joins its new place before it leaves the old one, so that no failure loses it. */
  const move = async (asked: Move, errand: Errand): Promise<void> => {
    const { channelId, toId, otherIds = [] } = asked;
    const by = errand.context;
    const isThere = (): boolean => isListedBy(toId, channelId);
    if (errand.cause === "Left" && !(await cameAbout(errand, book, isThere))) return;
    // Whoever moves a channel twice at once still sees it where it first was.
    const places = [asked.fromId, ...placesAround(toId)].filter((id) => id !== toId);
    const fromId = places.find((id) => isListedBy(id, channelId)) ?? asked.fromId;
    // Somebody has moved it on since.
    if (!isThere() && (errand.isBegun || (errand.cause === "BrokenOff" && fromId !== asked.fromId))) return;
    const from = book.entries.get(fromId)?.children?.find((child) => child.roomId === channelId);
    const via = from?.via ?? [serverName];
    const child = { via, ...(from?.isSuggested ? { suggested: true } : {}) };
    if (!isThere()) await writeState(by, toId, CHILD, channelId, child);
    errand.begin();
    await writeState(by, fromId, CHILD, channelId, {}).catch(async (error: unknown) => {
      await whereRefusedForGood(() => writeState(by, toId, CHILD, channelId, {}))(error);
      throw error;
    });
    for (const id of otherIds) if (isListedBy(id, channelId)) await writeState(by, id, CHILD, channelId, {});
    // Somebody has moved it back while that had to wait: it would stand nowhere.
    const isLost = ![toId, ...places].some((id) => isListedBy(id, channelId)) && book.joined(channelId) !== undefined;
    if (isLost) await writeState(by, toId, CHILD, channelId, child);
    void standOnce(errand, channelId, toId);
    const channel = rooms.numberOf(channelId);
    const powers = channel !== undefined && powersIn(rooms, channel);
    if (!powers || !mayWriteState(powers, userId, PARENT)) return;
    try {
      await writeState(by, channelId, PARENT, toId, { via: [serverName], canonical: true });
      await writeState(by, channelId, PARENT, fromId, {});
    } catch (error) {
      log.debug("a moved channel could not name its new place", { channelId, error });
    }
  };
  const errands = openErrands<Move>(context, MOVES, {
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
    const before = notedErrands<Move>(context, MOVES).filter(({ ask }) => ask.channelId === channelId);
    const places = before.flatMap(({ ask }) => [ask.fromId, ask.toId, ...(ask.otherIds ?? [])]);
    const otherIds = [...new Set(places).difference(new Set([fromId, toId]))];
    await errands.run({ channelId, fromId, toId, otherIds });
  };
}
