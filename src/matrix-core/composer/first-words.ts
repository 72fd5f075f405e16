import { randomUUID } from "node:crypto";
import { openErrands } from "../rooms/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import { SEALED_FOR } from "../storage/own-tables.ts";

const KEPT = "composer/first-words";

/** Gives the conversation that the words went to. */
type SayToPerson = (userId: string, text: string) => Promise<string>;

interface FirstWords {
  readonly id: string;
  readonly userId: string;
}

/**
 * Says something to somebody by their card, where the conversation with them may still have to be made. The card closes, and
 * where the homeserver asks to wait, and the app ends meanwhile, the next start goes on with it. `say` hands the words to the
 * outbox, and runs `isSaid` in the same step on the disk, so that they go out once.
 */
export function openFirstWords(
  context: SessionContext,
  openDirectMessage: (userId: string) => Promise<string>,
  say: (roomId: string, text: string, isSaid: () => void) => Promise<void>,
): SayToPerson {
  const { own, vault, closing } = context;
  const unsaid = (): Readonly<Record<string, string>> => keptValue(own, KEPT) ?? {};
  const forget = (id: string): void => {
    const { [id]: _, ...others } = unsaid();
    keepValue(own, KEPT, Object.keys(others).length > 0 ? others : undefined);
  };
  const errands = openErrands(context, "first-words", async ({ id, userId }: FirstWords, errand): Promise<string> => {
    const sealed = unsaid()[id];
    // Whoever was told of a failure has the words still in their field.
    if (errand.isLeft || sealed === undefined) return "";
    const roomId = await openDirectMessage(userId);
    const text = vault.open(SEALED_FOR.change, Buffer.from(sealed, "base64")).toString("utf8");
    await say(roomId, text, () => forget(id));
    return roomId;
  });
  return async (userId, text) => {
    const id = randomUUID();
    const sealed = Buffer.from(vault.seal(SEALED_FOR.change, text)).toString("base64");
    keepValue(own, KEPT, { ...unsaid(), [id]: sealed });
    try {
      return await errands.run({ id, userId });
    } catch (error) {
      if (!closing.aborted) forget(id);
      throw error;
    }
  };
}
