import type { UserId } from "../../../shared/core-port/identifiers.ts";
import type { CustomStatus, OwnStatus, PersonPresence, PresenceState } from "../../../shared/core-port/people.ts";
import { ownStatusDot } from "./own-status.ts";
import type { StatusPresence } from "./status-dot.tsx";

/** The latest presence of everybody of whom one is known. */
export type People = ReadonlyMap<UserId, PersonPresence>;

/** A person whom a view shows; the reader's own status is known better than their presence. */
interface ShownPerson {
  readonly userId: UserId;
  readonly isReader?: boolean | undefined;
}

/** The states that have a dot, the one that a group of people is shown by first. */
export const BEST_FIRST = ["Online", "Idle", "Offline"] as const satisfies readonly PresenceState[];

export function presenceDot(state: PresenceState): StatusPresence | undefined {
  return state === "Unknown" ? undefined : state;
}

export function personDot(
  { userId, isReader }: ShownPerson,
  people: People,
  own: Pick<OwnStatus, "panelDot"> | undefined,
): StatusPresence | undefined {
  if (isReader) return ownStatusDot(own);
  return presenceDot(people.get(userId)?.state ?? "Unknown");
}

export function personCustomStatus(
  { userId, isReader }: ShownPerson,
  people: People,
  own: Pick<OwnStatus, "customStatus"> | undefined,
): CustomStatus | undefined {
  return isReader ? own?.customStatus : people.get(userId)?.customStatus;
}
