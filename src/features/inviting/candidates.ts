import type { PersonFace } from "../../shared/core-port/people.ts";
import type { InviteCandidate } from "../../shared/core-port/rooms.ts";
import { holdsTerm, personHoldsTerm, searchTermOf } from "../../shared/search-term.ts";

/** Tells a candidate from every other one. */
export const candidateKey = (candidate: InviteCandidate): string =>
  candidate.kind === "Person" ? candidate.userId : candidate.roomId;

/** The line under a candidate's name. */
export const idLineOf = (candidate: InviteCandidate): string | undefined =>
  candidate.kind === "Person" ? candidate.userId : undefined;

/** Whether a candidate holds a wanted form that `searchTermOf` gave: people also by their user ID. */
export const matches = (candidate: InviteCandidate, wanted: string): boolean =>
  candidate.kind === "Person" ? personHoldsTerm(candidate, wanted) : holdsTerm(candidate.displayName, wanted);

/**
 * The candidates to show for what the reader typed: the offered ones that match, then whom the directory found for the
 * same words. Nobody stands there twice.
 */
export function shownCandidates(
  offered: readonly InviteCandidate[],
  found: readonly PersonFace[],
  typed: string,
): readonly InviteCandidate[] {
  const wanted = searchTermOf(typed);
  const shown = new Map<string, InviteCandidate>();
  for (const candidate of offered) {
    const key = candidateKey(candidate);
    if (!shown.has(key) && matches(candidate, wanted)) shown.set(key, candidate);
  }
  for (const person of found) {
    if (!shown.has(person.userId)) shown.set(person.userId, { kind: "Person", ...person });
  }
  return [...shown.values()];
}
