import { whereRefused } from "../session/homeserver-error.ts";
import type { SessionContext } from "../session/session-context.ts";
import { openErrands } from "./errands.ts";
import type { moderationOperations } from "./moderation.ts";
import type { roomSettingsOperations } from "./room-settings.ts";

type Moderation = Pick<
  ReturnType<typeof moderationOperations>,
  "kick" | "ban" | "unban" | "setPersonRole" | "setActionRole"
> &
  Pick<ReturnType<typeof roomSettingsOperations>, "setRoomPrivate">;

interface Decision {
  readonly action: keyof Moderation;
  readonly args: readonly unknown[];
  /** What it changes of the room's state, and the event that stood there when it was made. */
  readonly type: string;
  readonly key: string;
  readonly since?: string;
}

/**
 * What a moderator decides, though the homeserver takes only some of it in a time and the app ends meanwhile: whoever bans a
 * crowd one after another and closes the channel has done all of it.
 */
export function lastingModeration(context: SessionContext, operations: Moderation): Moderation {
  const { rooms, turns } = context;
  const now = (roomId: string, type: string, key: string) => rooms.state(rooms.ensure(roomId), type, key)?.event_id;
  /** What this run has decided itself. */
  const decided = new Set<string | undefined>();
  const errands = openErrands(context, "moderation", async (decision: Decision, errand) => {
    const { action, args, type, key, since } = decision;
    const roomId = String(args[0]);
    // Whoever was told of a failure decides.
    if (errand.isLeft) return;
    await turns.run(`decision about ${type} ${key} in ${roomId}`, async () => {
      if (errand.isBrokenOff) {
        const told = await errand.homeserver
          .stateEvent(roomId, type, key)
          .catch(whereRefused(["NotFound"], () => undefined));
        // Somebody has decided otherwise since, on whichever device. People change their own names all the time.
        if (told && told.event_id !== since && told.sender !== key && !decided.has(told.event_id)) return;
      }
      await (operations[action] as (...all: readonly unknown[]) => Promise<void>)(...args);
      decided.add(now(roomId, type, key));
    });
  });
  const lasting =
    <Args extends readonly unknown[]>(action: keyof Moderation, type: string, keyOf: (...args: Args) => string) =>
    (...args: Args): Promise<void> => {
      const key = keyOf(...args);
      const since = now(String(args[0]), type, key);
      return errands.run({ action, args, type, key, ...(since !== undefined && { since }) });
    };
  const person = (_: string, userId: string): string => userId;
  const room = (): string => "";
  return {
    kick: lasting<Parameters<Moderation["kick"]>>("kick", "m.room.member", person),
    ban: lasting<Parameters<Moderation["ban"]>>("ban", "m.room.member", person),
    unban: lasting<Parameters<Moderation["unban"]>>("unban", "m.room.member", person),
    setPersonRole: lasting<Parameters<Moderation["setPersonRole"]>>("setPersonRole", "m.room.power_levels", room),
    setActionRole: lasting<Parameters<Moderation["setActionRole"]>>("setActionRole", "m.room.power_levels", room),
    setRoomPrivate: lasting<Parameters<Moderation["setRoomPrivate"]>>("setRoomPrivate", "m.room.join_rules", room),
  };
}
