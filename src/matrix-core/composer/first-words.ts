import { randomUUID } from "node:crypto";
import { openErrands } from "../rooms/errands.ts";
import type { SessionContext } from "../session/session-context.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";
import { SEALED_FOR } from "../storage/own-tables.ts";

const KEPT = "composer/first-words";

interface FirstWords<Place> {
  readonly id: string;
  readonly place: Place;
}

/**
 * Says something where that takes more than a message, such as a conversation that is still to be made. Where the homeserver
 * asks to wait, and the app ends meanwhile, the next start goes on with it. `prepare` gives the room for the words. `say`
 * hands them to the outbox, and runs `isSaid` in the same step on the disk, so that they go out once.
 */
export function openFirstWords<Place extends object>(
  context: SessionContext,
  prepare: (place: Place) => Promise<string>,
  say: (roomId: string, text: string, isSaid: () => void) => Promise<void>,
): (place: Place, text: string) => Promise<string> {
  const { own, vault, closing } = context;
  const unsaid = (): Readonly<Record<string, string>> => keptValue(own, KEPT) ?? {};
  const forget = (id: string): void => {
    const { [id]: _, ...others } = unsaid();
    keepValue(own, KEPT, Object.keys(others).length > 0 ? others : undefined);
  };
  const errands = openErrands(
    context,
    "first-words",
    async ({ id, place }: FirstWords<Place>, errand): Promise<string> => {
      const sealed = unsaid()[id];
      // Whoever was told of a failure has the words still in their field.
      if (errand.isLeft || sealed === undefined) return "";
      const roomId = await prepare(place);
      const text = vault.open(SEALED_FOR.change, Buffer.from(sealed, "base64")).toString("utf8");
      await say(roomId, text, () => forget(id));
      return roomId;
    },
  );
  return async (place, text) => {
    const id = randomUUID();
    const sealed = Buffer.from(vault.seal(SEALED_FOR.change, text)).toString("base64");
    keepValue(own, KEPT, { ...unsaid(), [id]: sealed });
    try {
      return await errands.run({ id, place });
    } catch (error) {
      if (!closing.aborted) forget(id);
      throw error;
    }
  };
}
