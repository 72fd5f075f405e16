import { customStatusText } from "../../common/controls/people/own-status.ts";
import type { People } from "../../common/controls/people/presence-dots.ts";
import type { Friend, OwnStatus, PersonPresence, PresenceState } from "../../shared/core-port/people.ts";
import { personHoldsTerm, searchTermOf } from "../../shared/search-term.ts";

export type FriendsTab = "Online" | "All";

/** The tabs that make sense: who is online is unknown where the homeserver keeps no presence. */
export function offeredTabs(own: Pick<OwnStatus, "supported"> | undefined): readonly FriendsTab[] {
  return own?.supported === false ? ["All"] : ["Online", "All"];
}

const isThere = (presence: PersonPresence | undefined): boolean =>
  presence?.state === "Online" || presence?.state === "Idle";

/**
 * The friends of a tab whose name or user ID holds what the reader typed; none while nothing was heard of anybody.
 */
export function shownFriends(
  friends: readonly Friend[],
  tab: FriendsTab,
  typed: string,
  people: People,
): readonly Friend[] | undefined {
  const isHeardOf = ({ person }: Friend): boolean => people.has(person.userId);
  if (tab === "Online" && friends.length > 0 && !friends.some(isHeardOf)) return undefined;
  const wanted = searchTermOf(typed);
  return friends.filter(
    ({ person }) => (tab === "All" || isThere(people.get(person.userId))) && personHoldsTerm(person, wanted),
  );
}

/** What the page says when it has nobody to show. */
export function emptySentenceOf(friends: readonly Friend[], typed: string): string {
  if (friends.length === 0) return "No direct messages yet. Start one with Add Friend.";
  return searchTermOf(typed) === "" ? "No one is online right now." : "Nobody here matches that search.";
}

const PRESENCE_WORDS: Readonly<Record<PresenceState, string | undefined>> = {
  Online: "Online",
  Idle: "Idle",
  Offline: "Offline",
  Unknown: undefined,
};

/** The line under a friend's name: their own words, else whether they are there. */
export function friendStatusLine(presence: PersonPresence | undefined): string | undefined {
  if (!presence) return undefined;
  const { customStatus, state } = presence;
  return customStatus ? customStatusText(customStatus) : PRESENCE_WORDS[state];
}
