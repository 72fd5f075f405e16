import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { mayWriteState, powersIn } from "../events/power-levels.ts";
import { texts } from "../matrix-event.ts";
import { whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { writeState } from "../sync/own-step.ts";
import { cameAbout, openErrands } from "./errands.ts";
import type { RoomBook } from "./room-book.ts";

const log = new Logger("matrix-core/rooms/channel-moves");

const CHILD = "m.space.child";
const PARENT = "m.space.parent";

interface Move {
  readonly channelId: string;
  readonly fromId: string;
  readonly toId: string;
}

/** Moves a channel from one place of its space to another. */
export function channelMoving(context: SessionContext, book: RoomBook) {
  const { rooms, userId, serverName, turns } = context;
  /** Each channel's last move, as it was asked for. */
  const lastMoves = new Map<string, { readonly fromId: string; readonly toId: string }>();

  const childIn = (placeId: string, channelId: string) =>
    book.entries.get(placeId)?.children?.find((child) => child.roomId === channelId);

  const areInOneSpace = (...places: readonly string[]): boolean =>
    book.spaces.some(({ spaceId, categories }) =>
      places.every((id) => id === spaceId || categories.some((category) => category.spaceId === id)),
    );

  const isListedBy = (placeId: string, channelId: string): boolean =>
    texts(rooms.stateContent(rooms.ensure(placeId), CHILD, channelId).via).length > 0;

  /** The channel joins its new place before it leaves the old one, so that no failure loses it. */
  const errands = openErrands(context, "channel-moves", async ({ channelId, fromId, toId }: Move, errand) => {
    const isThere = (): boolean => isListedBy(toId, channelId);
    if (errand.isLeft && !(await cameAbout(errand, book, isThere))) return;
    // Somebody has moved it on since.
    if (!isThere() && (errand.isBegun || (errand.isBrokenOff && !isListedBy(fromId, channelId)))) return;
    const from = childIn(fromId, channelId);
    const via = from?.via ?? [serverName];
    const child = { via, ...(from?.isSuggested ? { suggested: true } : {}) };
    if (!isThere()) await writeState(context, toId, CHILD, channelId, child);
    errand.begin();
    await writeState(context, fromId, CHILD, channelId, {}).catch(async (error: unknown) => {
      await whereRefusedForGood(() => writeState(context, toId, CHILD, channelId, {}))(error);
      throw error;
    });
    const channel = rooms.numberOf(channelId);
    const powers = channel !== undefined && powersIn(rooms, channel);
    if (!powers || !mayWriteState(powers, userId, PARENT)) return;
    try {
      await writeState(context, channelId, PARENT, toId, { via: [serverName], canonical: true });
      await writeState(context, channelId, PARENT, fromId, {});
    } catch (error) {
      log.debug("a moved channel could not name its new place", { channelId, error });
    }
  });

  return (channelId: string, fromId: string, toId: string): Promise<void> =>
    turns.run(`move ${channelId}`, async () => {
      const last = lastMoves.get(channelId);
      // Whoever moves a channel twice at once still sees it where it first was.
      const isBehind = last?.fromId === fromId && !childIn(fromId, channelId);
      const placeId = isBehind ? last.toId : fromId;
      if (placeId === toId) return;
      // In a category that somebody has taken out of the space meanwhile nobody would find the channel.
      if (!areInOneSpace(placeId, toId))
        throw new CoreError({ kind: "InvalidSetting", message: "the category is not in the space" });
      await errands.run({ channelId, fromId: placeId, toId });
      lastMoves.set(channelId, { fromId, toId });
    });
}
