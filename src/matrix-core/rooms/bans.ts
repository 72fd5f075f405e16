import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";
import { actionLevel, levelOf, powersIn } from "../events/power-levels.ts";
import { HomeserverError } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { openErrands } from "./errands.ts";
import { isInside, outermost, toldMembership } from "./invitations.ts";
import type { moderationOperations } from "./moderation.ts";
import { placesOfSpace } from "./rail.ts";
import type { RoomBook } from "./room-book.ts";

const log = new Logger("matrix-core/rooms/bans");

type Moderation = Pick<ReturnType<typeof moderationOperations>, "ban" | "unban">;

interface Verdict {
  readonly kind: keyof Moderation;
  readonly roomId: string;
  readonly userId: string;
  readonly reason?: string;
}

/**
 * Whoever is banned from a channel is banned from its whole space, and whoever may come back may come back everywhere:
 * otherwise a troublemaker goes on next door. Who may ban in the channel alone does so there alone.
 */
export function banOperations(context: SessionContext, book: RoomBook, moderation: Moderation): Moderation {
  const { rooms, userId: ownId } = context;

  const mayBan = (roomId: string, userId: string): boolean => {
    const powers = powersIn(rooms, rooms.ensure(roomId));
    const own = levelOf(powers, ownId);
    return own >= actionLevel(powers.levels, "BanMembers") && own > levelOf(powers, userId);
  };
  const isOpen = (roomId: string): boolean =>
    rooms.stateContent(rooms.ensure(roomId), "m.room.join_rules").join_rule === "public";

  const errands = openErrands(context, "bans", async ({ kind, roomId, userId, reason }: Verdict, errand) => {
    const space = book.spaceOf(outermost(book, roomId));
    if (!space || !mayBan(space.spaceId, userId)) return;
    const isBan = kind === "ban";
    // Another moderator may have thought better of it since.
    if (errand.isBrokenOff && ((await toldMembership(errand, roomId, userId)) === "ban") !== isBan) return;
    for (const id of placesOfSpace(book, space)) {
      if (id === roomId || !mayBan(id, userId)) continue;
      const membership = await toldMembership(errand, id, userId);
      const isConcerned = isBan
        ? membership !== "ban" && (isInside(membership) || id === space.spaceId || isOpen(id))
        : membership === "ban";
      if (!isConcerned) continue;
      try {
        await moderation[kind](id, userId, reason);
        errand.begin();
      } catch (error) {
        if (!(error instanceof HomeserverError) || error.mayPass) throw error;
        log.warn("a ban in a space could not be brought to one of its rooms", { roomId: id, kind, error });
      }
    }
  });

  const everywhere =
    (kind: Verdict["kind"]): Moderation["ban"] =>
    async (roomId, userId, reason) => {
      const space = outermost(book, roomId);
      await errands.drop((earlier) => earlier.userId === userId && outermost(book, earlier.roomId) === space);
      await moderation[kind](roomId, userId, reason);
      // The reader is told of the room that they see. The others may take long where the homeserver has limits.
      errands.run(present({ kind, roomId, userId, reason })).catch((error: unknown) => {
        if (!context.closing.aborted) log.warn("a ban could not be brought to the rest of its space", { kind, error });
      });
    };
  return { ban: everywhere("ban"), unban: everywhere("unban") };
}
