import type { Invitations } from "../session/answers.ts";
import { changesOf } from "../session/changes.ts";
import { whereNotOffered } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { takeOwnStep } from "../sync/own-step.ts";
import { writeInvitation } from "../sync/sync-apply.ts";

/** Asks for invitations, and for as little else as can be asked for. */
const FILTER = JSON.stringify({
  presence: { types: [] },
  account_data: { types: [] },
  room: {
    timeline: { limit: 1, types: [] },
    state: { types: [], lazy_load_members: true },
    ephemeral: { types: [] },
    account_data: { types: [] },
  },
});
const LIMIT_MS = 5 * 60_000;

/** The whole account has them too, but makes the homeserver look at every room. */
async function invitationsInAll({ homeserver, closing }: SessionContext): Promise<Invitations> {
  const { rooms } = await homeserver.sync(
    // The question says nothing of whether the reader is there.
    { filter: FILTER, timeout: 0, set_presence: "offline" },
    { timeoutMs: LIMIT_MS, signal: closing },
  );
  return rooms?.invite ?? {};
}

/**
 * Takes in the people's invitations that the homeserver kept from the reader. Its answers to the sync tell of each only
 * once.
 */
export async function fetchInvitationsOf(context: SessionContext, people: ReadonlySet<string>): Promise<void> {
  const { homeserver, rooms, userId, closing } = context;
  const invitations = await homeserver
    .invitations({ timeoutMs: LIMIT_MS, signal: closing })
    .catch(whereNotOffered(() => invitationsInAll(context)));
  for (const [roomId, { invite_state: state }] of Object.entries(invitations)) {
    const events = state?.events ?? [];
    const own = events.find(({ type, state_key }) => type === "m.room.member" && state_key === userId);
    const { membership } = rooms.room(roomId) ?? {};
    if (!own || !people.has(own.sender) || membership === "join" || membership === "invite") continue;
    takeOwnStep(context, () => changesOf(writeInvitation(roomId, "invite", events, context)));
  }
}
