/*
 * Converts the core's invite candidates, switch results and places into the page's records,
 * choosing the fields by `kind`. A field that its kind can't do without goes through `demanded`,
 * with a message that names the gap.
 */
import type { CoreInviteCandidate, CoreSwitchResults, Loose } from "../../../matrix-core/interface.ts";
import { present } from "../../../shared/core-port/present.ts";
import type { InviteCandidate, Place, SwitchEntry, SwitchResults } from "../../../shared/core-port/rooms.ts";
import { demanded } from "../demanded.ts";

export function fromInviteCandidate(candidate: CoreInviteCandidate): InviteCandidate {
  const { kind, userId, roomId, displayName, avatarIndex, initials, avatarUrl } = candidate;
  const face = present({ displayName, avatarIndex, initials, avatarUrl });
  // Any kind but Person is handled as a GroupDirectMessage, which is identified by its room
  // instead of a user.
  return kind === "Person"
    ? { kind, userId: demanded(userId, "a Person candidate carries no user id"), ...face }
    : { kind, roomId: demanded(roomId, "a GroupDirectMessage candidate carries no room id"), ...face };
}

/**
 * Each kind demands its own subject, while `place` and `isStranger` may be missing.
 */
export function fromSwitchEntry({ kind, room, place, person, isStranger, space }: Loose<SwitchEntry>): SwitchEntry {
  switch (kind) {
    case "Room":
      return present({ kind, room: demanded(room, "a Room entry carries no room"), place });
    case "Person":
      return present({ kind, person: demanded(person, "a Person entry carries no person"), isStranger });
    case "Space":
      return { kind, space: demanded(space, "a Space entry carries no space") };
  }
}

export function fromSwitchResults({ scope, term, entries }: CoreSwitchResults): SwitchResults {
  return { scope, term, entries: entries.map(fromSwitchEntry) };
}

/** The place alone, without whatever else the record carries. It is compared and kept, so it must not vary. */
export function fromPlace({ kind, spaceId }: Loose<Place>): Place {
  // A spaceId on any other kind is dropped, so two places of that kind compare alike.
  return kind === "Space" ? { kind, spaceId: demanded(spaceId, "a Space place carries no space id") } : { kind };
}
