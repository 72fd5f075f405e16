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
  /** The ids of those before it that nobody has either: one of them is in force until this one is. */
  readonly before?: readonly string[];
}

/** Kept from before a new recovery key is in force until the reader says that it is saved. */
export const keepUnsavedKey = (own: Database, made: string): void => keep(own, { run: THIS_RUN, made });

/** Nobody gets to see this key. It may be in force all the same. */
export const loseUnsavedKey = (own: Database, made: string): void => keep(own, { made });

function keep(own: Database, key: UnsavedKey): void {
  const last = keptValue<UnsavedKey>(own, UNSAVED);
  const before = [...(last?.before ?? []), ...(last ? [last.made] : [])].filter((id) => id !== key.made);
  own.durably(() => keepValue(own, UNSAVED, { ...key, before }));
}

/**
 * Earlier versions kept which key the new one was to replace, and its own id only once the homeserver had answered. Where
 * another one is in force by now, it is the new one. Asked once that is known.
 */
export function findUnsavedKey(own: Database, inForce: string | undefined): void {
  const key = keptValue<Partial<UnsavedKey> & { readonly replaces?: string }>(own, UNSAVED);
  if (key === undefined || key.made !== undefined) return;
  if (inForce === undefined || inForce === key.replaces) forgetUnsavedKey(own);
  else own.durably(() => keepValue(own, UNSAVED, { made: inForce }));
}

/** Gives the id of the key that the reader has from now on. */
export function forgetUnsavedKey(own: Database): string | undefined {
  const key = keptValue<UnsavedKey>(own, UNSAVED);
  own.durably(() => keepValue(own, UNSAVED, undefined));
  return key?.made;
}

/** Whether nobody has the recovery key that is in force: the app ended while it was on the screen. */
export function isKeyLost(own: Database, keyId: string | undefined): boolean {
  const key = keptValue<UnsavedKey>(own, UNSAVED);
  if (key === undefined || keyId === undefined) return false;
  return key.made === keyId ? key.run !== THIS_RUN : key.before?.includes(keyId) === true;
}
