import { randomUUID } from "node:crypto";
import type { Database } from "../storage/database.ts";
import { keepValue, keptValue } from "../storage/kept-values.ts";

const UNSAVED = "crypto/unsaved-recovery-key";

/** While the app runs, a new key is on the screen until the reader has it. */
const THIS_RUN = randomUUID();

interface UnsavedKey {
  /** The run that shows the key; none where it never got so far. */
  readonly run?: string;
  /** Its id. */
  readonly made: string;
}

/** Kept from before a new recovery key is in force until the reader says that it is saved. */
export function keepUnsavedKey(own: Database, made: string): void {
  const key: UnsavedKey = { run: THIS_RUN, made };
  own.durably(() => keepValue(own, UNSAVED, key));
}

/** The new key can't be shown. The homeserver may have taken it all the same. */
export function loseUnsavedKey(own: Database, made: string): void {
  const key: UnsavedKey = { made };
  keepValue(own, UNSAVED, key);
}

export function forgetUnsavedKey(own: Database): void {
  own.durably(() => keepValue(own, UNSAVED, undefined));
}

/** Whether nobody has the recovery key that is in force: the app ended while it was on the screen. */
export function isKeyLost(own: Database, keyId: string | undefined): boolean {
  const key = keptValue<UnsavedKey>(own, UNSAVED);
  return key !== undefined && key.run !== THIS_RUN && key.made === keyId;
}
