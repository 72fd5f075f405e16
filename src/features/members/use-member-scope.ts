import { useEffect } from "react";
import type { Core } from "../../common/core/core.ts";
import type { UserId } from "../../shared/core-port/identifiers.ts";
import type { MemberGroups } from "../../shared/core-port/people.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("features/members/use-member-scope");

/** In a larger room nobody's presence is followed for the list. */
const MEMBER_SCOPE_LIMIT = 50;

/** Whose presence a list shows; the reader's own status is known anyway. */
export function memberListScope({ groups }: MemberGroups): readonly UserId[] {
  const members = groups.flatMap((group) => group.members);
  if (members.length > MEMBER_SCOPE_LIMIT) return [];
  return members.filter(({ isReader }) => !isReader).map(({ userId }) => userId);
}

function nameScope(core: Pick<Core, "watchPresence">, people: readonly UserId[]): void {
  core
    .watchPresence("MemberList", people)
    .catch((error: unknown) => logger.warn("the member list scope could not be named", { error }));
}

/** Has the core follow the presence of whom the list shows, for as long as it does. */
export function useMemberScope(core: Pick<Core, "watchPresence">, list: MemberGroups | undefined): void {
  useEffect(() => {
    if (list) nameScope(core, memberListScope(list));
  }, [core, list]);
  useEffect(() => () => nameScope(core, []), [core]);
}
