import { within } from "../../shared/within.ts";
import { openErrands } from "../session/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import { unknownHere } from "../unknown-here.ts";
import type { Arrivals } from "./arrivals.ts";
import type { MarkDirect } from "./direct-rooms.ts";
import { type LastWords, namesOneOf, openLeaving } from "./leaving.ts";
import { serverOf, serversOf } from "./links.ts";
import type { RoomBook } from "./room-book.ts";

const SPACE_LIMIT_MS = 3000;

/** A space to which the reader is invited with one of its channels. */
interface Following {
  readonly spaceId: string;
  readonly inviter: string;
}

export function membershipOperations(
  context: SessionContext,
  book: RoomBook,
  arrivals: Arrivals,
  markDirect: MarkDirect,
  lastWords: LastWords,
) {
  const { rooms, serverName, userId } = context;
  const { leaveSpace, leaveRoom, leaveBy, stay } = openLeaving(context, book, arrivals, lastWords);

  const join = async (roomId: string, via: readonly string[]): Promise<void> => {
    await stay(roomId);
    await arrivals.join(roomId, via);
    await arrivals.arrived(roomId);
  };

  const spacesToJoin = openErrands<Following>(context, "spaces-to-join", {
    async work({ spaceId, inviter }) {
      // The reader may have answered that invitation meanwhile.
      if (rooms.room(spaceId)?.membership === "invite") await join(spaceId, [serverOf(inviter)]);
    },
  });
  /** Whoever is invited to a channel is invited to its space with it. They answer once, and come to both. */
  const joinSpaceOf = async (roomId: string, inviter: string): Promise<void> => {
    const channel = book.entries.get(roomId);
    const space = [...book.entries.values()].find(
      ({ membership, summary, number }) =>
        membership === "invite" &&
        summary.isSpace &&
        rooms.member(number, userId)?.event.sender === inviter &&
        channel !== undefined &&
        namesOneOf(rooms, new Set([summary.roomId]), channel),
    );
    if (!space) return;
    await within(SPACE_LIMIT_MS, spacesToJoin.runInBackground({ spaceId: space.summary.roomId, inviter }));
  };

  return {
    joinSpaceRoom: join,

    async joinNewRoom(roomId: string): Promise<string> {
      const earlier = book.joined(roomId);
      const next = earlier?.successor;
      // An address could lead elsewhere by now.
      if (!earlier || !next?.startsWith("!")) throw unknownHere("room");
      if (book.joined(next)) return next;
      const mover = rooms.state(earlier.number, "m.room.tombstone")?.sender;
      const others = serversOf(rooms, roomId, serverName);
      await join(next, [...new Set([...(mover === undefined ? [] : [serverOf(mover)]), ...others])]);
      return next;
    },

    async acceptInvitation(roomId: string): Promise<void> {
      const invitation = rooms.memberIn(roomId, userId)?.event;
      // The inviter's server is the one that surely knows the room.
      const via = invitation ? [serverOf(invitation.sender)] : [];
      // Noted before the answer: without its mark the conversation would stand among the rooms, on all devices.
      const marked = invitation?.content.is_direct === true && markDirect(roomId, [invitation.sender]);
      await arrivals.join(roomId, via);
      await Promise.all([arrivals.welcomed(roomId), marked]);
      if (invitation) await joinSpaceOf(roomId, invitation.sender);
    },

    declineInvitation: leaveRoom,
    leaveRoom,
    leaveSpace,
    leaveBy,
  };
}
