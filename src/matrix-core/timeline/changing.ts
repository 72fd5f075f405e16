import type { Content, MatrixEvent } from "../matrix-event.ts";
import { openErrands } from "../rooms/errands.ts";
import { changesOf, roomChange } from "../session/changes.ts";
import type { Homeserver } from "../session/homeserver.ts";
import type { SessionContext } from "../session/session-context.ts";
import { SEALED_FOR } from "../storage/own-tables.ts";
import { takeOwnStep } from "../sync/own-step.ts";

/**
 * Sends what changes an event that is there, such as an edit or a vote. Where the homeserver asks to wait, and the app ends
 * meanwhile, it goes out then.
 */
export type SendChange = (roomId: string, about: string, type: string, content: Content) => Promise<void>;

interface Change {
  readonly roomId: string;
  /** The event that it changes. */
  readonly about: string;
  readonly type: string;
  /** The later one counts. */
  readonly place: number;
  readonly sealed: string;
}

/** Sends an event that is no message of its own, and takes it in at once. */
export async function sendLoose(
  context: SessionContext,
  homeserver: Pick<Homeserver, "send">,
  transactionId: string,
  { roomId, type, content }: { readonly roomId: string; readonly type: string; readonly content: Content },
): Promise<void> {
  const { encryption, events, rooms, userId } = context;
  const sent = await encryption.encrypt(roomId, type, content);
  const { event_id } = await homeserver.send(roomId, sent.type, transactionId, sent.content);
  takeOwnStep(context, () => {
    const room = rooms.ensure(roomId);
    const event: MatrixEvent = { event_id, ...sent, sender: userId, origin_server_ts: Date.now() };
    events.addLoose(room, [sent.type === type ? { event } : { event, clear: { type, content } }]);
    return changesOf(roomChange({ room, roomId, changedEvents: [event_id] }));
  });
}

export function openChanging(context: SessionContext): SendChange {
  const { turns, vault } = context;
  /** How far the homeserver has what was changed. */
  const taken = new Map<string, number>();
  const errands = openErrands(context, "changes", ({ roomId, about, type, place, sealed }: Change, errand) =>
    turns.run(about, async () => {
      const changed = `${about} ${type}`;
      // Whoever was told of a failure decides, and no earlier change may come after a later one.
      if (errand.isLeft || (taken.get(changed) ?? 0) > place) return;
      const content = vault.openJson<Content>(SEALED_FOR.change, Buffer.from(sealed, "base64"));
      await sendLoose(context, errand.homeserver, errand.id, { roomId, type, content });
      taken.set(changed, place);
    }),
  );
  let last = 0;
  return (roomId, about, type, content) => {
    last = Math.max(last + 1, Date.now());
    const sealed = Buffer.from(vault.sealJson(SEALED_FOR.change, content)).toString("base64");
    return errands.run({ roomId, about, type, place: last, sealed });
  };
}
