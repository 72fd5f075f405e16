import { CoreError } from "../../shared/core-error.ts";
import { Logger } from "../../shared/log.ts";
import { mayWriteState, powersIn } from "../events/power-levels.ts";
import type { SessionContext } from "../session/session-context.ts";
import { writeState } from "../sync/own-step.ts";
import type { RoomBook } from "./room-book.ts";

const log = new Logger("matrix-core/rooms/channel-moves");

const CHILD = "m.space.child";
const PARENT = "m.space.parent";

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

  /** The channel joins its new place before it leaves the old one, so that no failure loses it. */
  const move = async (channelId: string, fromId: string, toId: string): Promise<void> => {
    const from = childIn(fromId, channelId);
    const via = from?.via ?? [serverName];
    await writeState(context, toId, CHILD, channelId, { via, ...(from?.isSuggested ? { suggested: true } : {}) });
    await writeState(context, fromId, CHILD, channelId, {});
    const channel = rooms.numberOf(channelId);
    const powers = channel !== undefined && powersIn(rooms, channel);
    if (!powers || !mayWriteState(powers, userId, PARENT)) return;
    try {
      await writeState(context, channelId, PARENT, toId, { via: [serverName], canonical: true });
      await writeState(context, channelId, PARENT, fromId, {});
    } catch (error) {
      log.debug("a moved channel could not name its new place", { channelId, error });
    }
  };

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
      await move(channelId, placeId, toId);
      lastMoves.set(channelId, { fromId, toId });
    });
}
