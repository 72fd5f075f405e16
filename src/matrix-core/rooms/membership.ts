import { within } from "../../shared/within.ts";
import { type Errand, openErrands } from "../session/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import { unknownHere } from "../unknown-here.ts";
import type { Arrivals } from "./arrivals.ts";
import type { MarkDirect } from "./direct-rooms.ts";
import { serverOf, serversOf } from "./links.ts";
import type { RoomBook } from "./room-book.ts";
import { namesOneOf, spaceLeaving } from "./space-leaving.ts";

const DEPARTURE_LIMIT_MS = 5000;
const SPACE_LIMIT_MS = 3000;
/**
 * A room is left once its reader's last words are out, or none has got on for so long: some homeservers take one in a
 * while.
 */
const LAST_WORDS_MS = 30_000;

/** A space to which the reader is invited with one of its channels. */
interface Following {
  readonly spaceId: string;
  readonly inviter: string;
}

export interface LastWords {
  /** Waits until none of a room's messages is on its way out, but at most so long for any of them to get on. */
  readonly messagesSettled: (roomId: string, atMostMs: number, end?: AbortSignal) => Promise<void>;
}

export function membershipOperations(
  context: SessionContext,
  book: RoomBook,
  arrivals: Arrivals,
  markDirect: MarkDirect,
  { messagesSettled }: LastWords,
) {
  const { rooms, serverName, userId, turns } = context;

  /** Whoever leaves a channel and joins it again is in it then, however slow the homeserver is. */
  const inTurn = (roomId: string, work: () => Promise<void>): Promise<void> => turns.run(`member of ${roomId}`, work);
  const join = async (roomId: string, via: readonly string[]): Promise<void> => {
    await stay(roomId);
    await inTurn(roomId, async () => void (await arrivals.join(roomId, via)));
    await arrivals.arrived(roomId);
  };

  const isIn = (roomId: string): boolean => ["join", "invite"].includes(rooms.room(roomId)?.membership ?? "leave");
  /** Leaves a room once its reader's last words are out, unless they have come back by then. */
  const leaveNow = async ({ homeserver, end }: Errand, roomId: string): Promise<void> => {
    await messagesSettled(roomId, LAST_WORDS_MS, end);
    await arrivals.giveUp(roomId);
    const isThere = (await arrivals.isComing(roomId)) || isIn(roomId);
    end.throwIfAborted();
    if (!isThere) return;
    const began = performance.now();
    // Whoever was put out while they were asked has what they want.
    await homeserver
      .leaveRoom(roomId)
      .catch((error: unknown) => arrivals.unlessDone(error, performance.now() - began, () => !isIn(roomId)));
  };
  /** Leaves a room so, and the lists have heard of it then. */
  const leaveBy = (errand: Errand, roomId: string): Promise<void> =>
    inTurn(roomId, async () => {
      await leaveNow(errand, roomId);
      await arrivals.until(() => !isIn(roomId), DEPARTURE_LIMIT_MS);
    });
  const { leaveSpace, leaveRoom, stay } = spaceLeaving(context, book, arrivals, leaveNow, leaveBy);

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
      const earlier = book.entries.get(roomId);
      const next = earlier?.membership === "join" ? earlier.successor : undefined;
      // An address could lead elsewhere by now.
      if (!earlier || !next?.startsWith("!")) throw unknownHere("room");
      if (book.entries.get(next)?.membership === "join") return next;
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
