import { present } from "../../shared/core-port/present.ts";
import { text } from "../matrix-event.ts";
import type { Errand } from "../session/errands.ts";
import { whereRefused } from "../session/homeserver-error.ts";
import type { Membership } from "../storage/room-store.ts";
import { takeOwnState } from "../sync/own-step.ts";

/** What a moderator decides about somebody. */
export type Verdict = "kick" | "ban" | "unban";
/** What that makes of them. */
export const MEMBERSHIP_AFTER: Readonly<Record<Verdict, Membership>> = { kick: "leave", ban: "ban", unban: "leave" };

export const isInside = (membership: unknown): boolean => membership === "join" || membership === "invite";
/** Whoever was never there is not out of it. */
export const isOut = (membership: unknown): boolean => membership === "leave" || membership === "ban";
/** Whether there is nothing left to do for a verdict. They may have left by themselves, and a ban may never have gone out. */
const IS_DONE: Readonly<Record<Verdict, (membership: unknown) => boolean>> = {
  kick: isOut,
  ban: (membership) => membership === "ban",
  unban: (membership) => membership !== "ban",
};

/** What the homeserver has somebody as. Not everybody in a room is known here. */
export const toldMembership = (
  { homeserver }: Pick<Errand, "homeserver">,
  roomId: string,
  userId: string,
): Promise<string | undefined> =>
  homeserver.stateContent(roomId, "m.room.member", userId).then(
    ({ membership }) => text(membership),
    whereRefused(["NotFound"], () => undefined),
  );

/**
 * Puts somebody out of a room, or lets them in again, by an errand. A moderator's `decided` verdicts keep their order, and go
 * before the messages that wait: whoever they befall goes on in the room until then.
 */
export async function putOut(
  { context }: Errand,
  roomId: string,
  userId: string,
  reason?: string,
  decided?: Verdict,
): Promise<void> {
  const { homeserver, rooms } = context;
  const verdict = decided ?? "kick";
  const membership = MEMBERSHIP_AFTER[verdict];
  const before = rooms.memberIn(roomId, userId)?.event.event_id;
  try {
    await homeserver[verdict](roomId, userId, reason, decided !== undefined);
  } catch (error) {
    const told = await toldMembership(context, roomId, userId).catch(() => Promise.reject(error));
    // Only the answer may have been lost. Of what others have done the sync tells.
    if (!IS_DONE[verdict](told)) throw error;
    if (told !== membership) return;
  }
  const now = rooms.memberIn(roomId, userId);
  // A sync was quicker, and knows whose doing it was.
  if (now?.membership === membership) return;
  // Somebody may be back already, as it has told. From a ban nobody comes back by themselves.
  const isBack = membership === "leave" && isInside(now?.membership);
  if (isBack && before !== undefined && now?.event.event_id !== before) return;
  takeOwnState(context, roomId, "m.room.member", userId, present({ membership, reason }));
}
