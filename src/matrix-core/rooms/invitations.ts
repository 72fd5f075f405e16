import { present } from "../../shared/core-port/present.ts";
import { Logger } from "../../shared/log.ts";
import { within } from "../../shared/within.ts";
import { GROUP } from "../events/own-data.ts";
import { powersIn, rightsOf } from "../events/power-levels.ts";
import { type Errand, notedErrands, openErrands } from "../session/errands.ts";
import { HomeserverError, whereRefusedForGood } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { learnMember } from "../sync/own-step.ts";
import type { MarkDirect } from "./direct-rooms.ts";
import { entranceOf } from "./links.ts";
import type { RoomBook } from "./room-book.ts";
import { isInside, isOut, toldMembership } from "./standing.ts";

const log = new Logger("matrix-core/rooms/invitations");

const INVITATIONS = "invitations";
/** How long an invitation waits for the sync to tell of it. */
const ARRIVAL_LIMIT_MS = 2000;
/** How long whoever invites several people waits for all of them; the homeserver may take only some in a time. */
const GROUP_LIMIT_MS = 15_000;

export interface Invitation {
  readonly roomId: string;
  readonly userId: string;
  /** The room is a direct conversation, for both sides. */
  readonly as?: "Partner" | "Group";
}

export interface Refused {
  readonly userId: string;
  readonly error: unknown;
}

/** Whom the homeserver has yet to invite to a room. */
export const guestsOf = (files: Parameters<typeof notedErrands>[0], roomId: string): readonly string[] =>
  notedErrands<Invitation>(files, INVITATIONS)
    .filter(({ ask, isLeft }) => ask.roomId === roomId && !isLeft)
    .map(({ ask }) => ask.userId);

/** The space that a room is in, or the room itself. */
export const outermost = (book: RoomBook, roomId: string): string => book.placeOf(roomId)?.spaceId ?? roomId;

export type Invitations = ReturnType<typeof openInvitations>;

/** Who is invited where, and on the way to it. */
export function openInvitations(context: SessionContext, book: RoomBook, markDirect: MarkDirect) {
  const { rooms, userId: ownId } = context;

  const membershipIn = (roomId: string, userId: string) => rooms.memberIn(roomId, userId)?.membership;
  const inviteTo = async (errand: Errand, { roomId, userId, as }: Invitation, end = errand.end): Promise<void> => {
    if (isInside(membershipIn(roomId, userId))) return;
    end.throwIfAborted();
    const by = errand.homeserver.until(end);
    try {
      await by.invite(roomId, userId, as && { is_direct: true, [GROUP]: as === "Group" });
    } catch (error) {
      // Whoever is there already can't be invited, and where the answer was lost they may be invited by now.
      if (!isInside(await toldMembership(errand, roomId, userId).catch(() => undefined))) throw error;
    }
    // The room's lists of people have them too then.
    await book.waitFor(() => isInside(membershipIn(roomId, userId)), ARRIVAL_LIMIT_MS);
  };

  /** The space that a person must come to for a channel, unless they are there or may not be. */
  const spaceFor = ({ roomId, userId }: Invitation): string | undefined => {
    const space = book.joined(book.placeOf(roomId)?.spaceId ?? "");
    if (!space || !rightsOf(powersIn(rooms, space.number), ownId).canInvite) return undefined;
    return rooms.member(space.number, userId)?.membership === "ban" ? undefined : space.summary.roomId;
  };

  /** Invites somebody to the space of a channel. Whoever is put out of the channel while that waits stays outside. */
  const inviteToSpace = async (errand: Errand, { roomId, userId }: Invitation, spaceId: string): Promise<void> => {
    const ending = new AbortController();
    const unfollow = book.follow(() => {
      if (isOut(membershipIn(roomId, userId))) ending.abort();
    });
    const refused = whereRefusedForGood((error) => {
      log.warn("a person invited to a channel may not be invited to its space", { spaceId, error });
    });
    await inviteTo(errand, { roomId: spaceId, userId }, AbortSignal.any([errand.end, ending.signal]))
      .catch(refused)
      .finally(unfollow);
  };

  const work = async (invitation: Invitation, errand: Errand): Promise<void> => {
    const { roomId, userId, as } = invitation;
    if (!errand.isBegun && errand.cause !== "Left") await inviteTo(errand, invitation);
    else if (!isInside(await toldMembership(errand, roomId, userId))) return;
    errand.begin();
    if (as) markDirect(roomId, [userId]);
    const spaceId = spaceFor(invitation);
    if (spaceId !== undefined) await inviteToSpace(errand, invitation, spaceId);
  };
  const errands = openErrands<Invitation>(context, INVITATIONS, {
    looksBack: true,
    about: ({ roomId, userId }) => `${userId} ${roomId}`,
    learn: learnMember(context),
    // They may have declined since, or been sent away.
    stands: ({ roomId, userId }) => rooms.memberIn(roomId, userId)?.event.event_id || undefined,
    isDecision: ({ roomId, userId }) => !isInside(membershipIn(roomId, userId)),
    work,
  });

  /**
   * Invites as many as can be invited; gives those who can't. Where the homeserver lets the reader invite only some in a
   * time, the others are invited after this has answered. Fails without a homeserver.
   */
  const inviteAll = async (
    roomId: string,
    userIds: readonly string[],
    as?: Invitation["as"],
  ): Promise<readonly Refused[]> => {
    const refused: Refused[] = [];
    const unanswered = new Set(userIds);
    const inviteOne = async (userId: string): Promise<void> => {
      await errands.run(present({ roomId, userId, as })).catch((error: unknown) => refused.push({ userId, error }));
      unanswered.delete(userId);
    };
    // All of them are on the disk at once: the app's end is not to leave some out.
    await within(GROUP_LIMIT_MS, Promise.all(userIds.map(inviteOne)));
    const isUnheard = ({ error }: Refused): boolean => error instanceof HomeserverError && error.kind === "Network";
    if (refused[0] && refused.length === userIds.length && refused.every(isUnheard)) throw refused[0].error;
    // The reader hears of no failure of theirs, and would not ask again.
    for (const userId of unanswered) errands.goOnInBackground({ roomId, userId });
    return refused;
  };

  /**
   * Invites those members of a group conversation to a room whom its link would not let in. Fails where nobody of them can
   * be invited.
   */
  const letIn = async (groupId: string, roomId: string): Promise<void> => {
    const entrance = entranceOf(rooms, roomId);
    if (rooms.contentIn(entrance, "m.room.join_rules").join_rule === "public") return;
    await context.loadMembers(groupId);
    const outside = rooms
      .memberIds(rooms.ensure(groupId), "join", "invite")
      .filter((userId) => !isInside(membershipIn(entrance, userId)));
    const refused = await inviteAll(entrance, outside);
    if (refused[0] && refused.length === outside.length) throw refused[0].error;
  };

  return {
    /** Whoever is invited to a channel is invited to its space too, where the reader may do that. It counts once both are out. */
    invite: errands.run,
    inviteAll,
    /** The conversation that was made for somebody who has yet to be invited: the app may have ended between the two. */
    conversationFor: (userId: string): string | undefined =>
      notedErrands<Invitation>(context, INVITATIONS).find(({ ask }) => ask.userId === userId && ask.as === "Partner")
        ?.ask.roomId,
    /** Whether there is anything to invite somebody to: they are not in the room, or only in its space not yet. */
    canInvite(invitation: Invitation): boolean {
      const membership = membershipIn(invitation.roomId, invitation.userId);
      if (!isInside(membership)) return membership !== "ban";
      const spaceId = spaceFor(invitation);
      return spaceId !== undefined && !isInside(membershipIn(spaceId, invitation.userId));
    },
    letIn,
    /** For whoever is put out of a room: no invitation to it or its space is on its way to them any more. */
    takeBack(roomId: string, userId: string): Promise<void> {
      const space = outermost(book, roomId);
      return errands.drop((one) => one.userId === userId && outermost(book, one.roomId) === space);
    },
  };
}
