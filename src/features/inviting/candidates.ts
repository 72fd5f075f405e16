import type { PersonFace } from "../../shared/core-port/people.ts";
import type { InviteCandidate } from "../../shared/core-port/rooms.ts";
import { folded } from "../../shared/folded.ts";
import { isWholeId, nameDistance, nearest } from "../../shared/name-distance.ts";
import { personNearness, searchTermOf } from "../../shared/search-term.ts";

type PersonCandidate = InviteCandidate & { readonly kind: "Person" };

export const isPerson = (candidate: InviteCandidate): candidate is PersonCandidate => candidate.kind === "Person";

/** Tells a candidate from every other one. */
export const candidateKey = (candidate: InviteCandidate): string =>
  candidate.kind === "Person" ? candidate.userId : candidate.roomId;

/** The line under a candidate's name. */
export const idLineOf = (candidate: InviteCandidate): string | undefined =>
  candidate.kind === "Person" ? candidate.userId : undefined;

const NO_RESULTS = "No results found";
const FOUND_BY_ID = "Whoever shares no room with you may be found only by their whole ID, such as @name:server.";

/**
 * What stands in place of the candidates where there are none, once that is known. Many homeservers find by name only those
 * who share a room with the reader, so that a newcomer needs their friends' ids. Nobody is found for the room that they are
 * in or invited to.
 */
export function nobodyLine(
  typed: string,
  { isRead, hasAnswered, isForRoom }: Readonly<Record<"isRead" | "hasAnswered" | "isForRoom", boolean>>,
): string | undefined {
  const words = typed.trim();
  if (words === "" || !hasAnswered) {
    return isRead ? "Search for people by their name, or by their whole ID, such as @name:server." : undefined;
  }
  const reasons = [
    ...(isForRoom ? ["Whoever is here or invited already isn't listed."] : []),
    ...(isWholeId(words) ? [] : [FOUND_BY_ID]),
  ];
  return reasons.length > 0 ? `${NO_RESULTS}. ${reasons.join(" ")}` : NO_RESULTS;
}

/**
 * The candidates to show for what the reader typed: the offered ones that match, the nearest first, then whom the
 * directory found for the same words. Nobody stands there twice.
 */
export function shownCandidates(
  offered: readonly InviteCandidate[],
  found: readonly PersonFace[],
  typed: string,
): readonly InviteCandidate[] {
  const wanted = searchTermOf(typed);
  const [personOff, nameOff] = [personNearness(wanted), nameDistance(wanted)];
  const matching = nearest(offered, (candidate) =>
    candidate.kind === "Person" ? personOff(candidate) : nameOff(folded(candidate.displayName)),
  );
  const shown = new Map<string, InviteCandidate>();
  for (const candidate of [...matching, ...found.map((person) => ({ kind: "Person" as const, ...person }))]) {
    const key = candidateKey(candidate);
    if (!shown.has(key)) shown.set(key, candidate);
  }
  return [...shown.values()];
}
