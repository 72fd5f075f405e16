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

/** An invitation to a channel that the reader has accepted. */
interface Accepted {
  readonly roomId: string;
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

  /** The space to which somebody has invited the reader with one of its channels. */
  const spaceInvitedWith = ({ roomId, inviter }: Accepted): string | undefined => {
    const channel = book.joined(roomId);
    const space = [...book.entries.values()].find(
      ({ membership, summary, number }) =>
        membership === "invite" &&
        summary.isSpace &&
        rooms.member(number, userId)?.event.sender === inviter &&
        channel !== undefined &&
        namesOneOf(rooms, new Set([summary.roomId]), channel),
    );
    return space?.summary.roomId;
  };
  /** Whoever is invited to a channel is invited to its space with it. They answer once, and come to both. */
  const spacesToJoin = openErrands<Accepted>(context, "spaces-to-join", {
    async work(accepted) {
      // Only the channel itself says to which space it belongs.
      await arrivals.until(() => rooms.room(accepted.roomId)?.membership !== "invite");
      const spaceId = spaceInvitedWith(accepted);
      if (spaceId !== undefined) await join(spaceId, [serverOf(accepted.inviter)]);
    },
  });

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
      if (invitation?.content.is_direct === true) markDirect(roomId, [invitation.sender]);
      const comeToSpace = async (): Promise<void> =>
        invitation && spacesToJoin.runInBackground({ roomId, inviter: invitation.sender });
      // The next start goes on with it too, and once more where the homeserver took long to let them in.
      void comeToSpace();
      await arrivals.join(roomId, via);
      await arrivals.welcomed(roomId);
      await within(SPACE_LIMIT_MS, comeToSpace());
    },

    declineInvitation: leaveRoom,
    leaveRoom,
    leaveSpace,
    leaveBy,
  };
}
