import { randomUUID } from "node:crypto";
import { text } from "../matrix-event.ts";
import type { Questions } from "../session/homeserver.ts";
import { whereRefused } from "../session/homeserver-error.ts";
import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";

const UNSAVED = "crypto/unsaved-recovery-key";

/** While the app runs, a new key is on the screen until the reader has it. */
const THIS_RUN = randomUUID();

interface UnsavedKey {
  /** The run that shows the key; none where it never got so far. */
  readonly run?: string;
  /** The id of the recovery key before it. */
  readonly replaces?: string | undefined;
  /** Its own id, once the homeserver said that it is in force. */
  readonly made?: string | undefined;
}

/** Kept from before a new recovery key is in force until the reader says that it is saved. */
export function keepUnsavedKey(own: Database, ids: Pick<UnsavedKey, "replaces" | "made">): void {
  const key: UnsavedKey = { run: THIS_RUN, ...ids };
  own.durably(() => keepValue(own, UNSAVED, key));
}

/** The new key can't be shown. The homeserver may have taken it all the same. */
export function loseUnsavedKey(own: Database, ids: Pick<UnsavedKey, "replaces" | "made">): void {
  keepValue(own, UNSAVED, ids);
}

export function forgetUnsavedKey(own: Database): void {
  own.durably(() => keepValue(own, UNSAVED, undefined));
}

/**
 * Forgets a new key that the homeserver never took: the one before it is still in force. Asked while that can be seen, as
 * another device may change the key later. Fails without a network.
 */
export async function forgetUntakenKey(own: Database, homeserver: Questions): Promise<void> {
  const key = keptValue<UnsavedKey>(own, UNSAVED);
  if (!key || key.run === THIS_RUN || key.made !== undefined) return;
  const inForce = await homeserver
    .accountData("m.secret_storage.default_key")
    .then((content) => text(content.key))
    .catch(whereRefused(["NotFound"], () => undefined));
  if (inForce === key.replaces) forgetUnsavedKey(own);
}

/** Whether nobody has the recovery key that is in force: the app ended while it was on the screen. */
export function isKeyLost(own: Database, keyId: string | undefined): boolean {
  const key = keptValue<UnsavedKey>(own, UNSAVED);
  if (key === undefined || key.run === THIS_RUN) return false;
  return key.made === undefined ? key.replaces !== keyId : key.made === keyId;
}
