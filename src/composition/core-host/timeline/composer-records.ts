/*
 * Turns the core's loose records, where a field may be missing whatever the kind, into the strict
 * ones that the page gets. A switch on kind picks the fields that belong to it, and demanded
 * guards those that must be there, so a broken record fails here with a message that names the
 * kind. Fields that don't belong to the kind are left behind.
 */
import type { CoreFilesOutcome, CoreSendOutcome, Loose } from "../../../matrix-core/interface.ts";
import type { CompletionRow, FilesOutcome, SendOutcome } from "../../../shared/core-port/composing.ts";
import { present } from "../../../shared/core-port/present.ts";
import { isModerating } from "../../../shared/slash-commands.ts";
import { demanded } from "../demanded.ts";

export function fromSendOutcome(outcome: CoreSendOutcome): SendOutcome {
  const { kind } = outcome;
  switch (kind) {
    case "Messaged":
      return { kind, roomId: demanded(outcome.roomId, "a Messaged send carries no room") };
    case "Refused":
      return fromRefusal(outcome);
    case "Moderate": {
      // One message serves the three fields below, so it doesn't tell which of them was missing.
      const failure = "a Moderate send carries no command or no person";
      const command = demanded(outcome.command, failure);
      const userId = demanded(outcome.userId, failure);
      const displayName = demanded(outcome.displayName, failure);
      // Narrows the command from a plain string to the moderating ones. One named x would fail
      // with "/x moderates nobody".
      if (!isModerating(command)) throw new Error(`/${command} moderates nobody`);
      // The person's reason comes from moderationReason; the outcome's own reason field is the one
      // that fromRefusal reads.
      return present({ kind, command, userId, displayName, reason: outcome.moderationReason });
    }
    // The remaining kinds carry nothing but their name. A new kind with fields needs a case of its
    // own, or they are dropped here.
    default:
      return { kind };
  }
}

function fromRefusal({ command, reason, person }: CoreSendOutcome): SendOutcome {
  const failure = "a Refused send carries no command or no reason";
  const refused = { kind: "Refused" as const, command: demanded(command, failure) };
  const why = demanded(reason, failure);
  // Only these two reasons concern a certain person. The others return without one, even if the
  // core sent it, and the check narrows why for both returns.
  if (why !== "NotInRoom" && why !== "SeveralPeople") return { ...refused, reason: why };
  return { ...refused, reason: why, person: demanded(person, `a send refused as ${why} carries no person`) };
}

export function fromFilesOutcome(outcome: CoreFilesOutcome): FilesOutcome {
  const { kind } = outcome;
  switch (kind) {
    case "TooLarge":
      // The limit must be there, while a missing list of oversized files counts as an empty one.
      return {
        kind,
        limit: demanded(outcome.limit, "a TooLarge send carries no limit"),
        oversized: outcome.oversized ?? [],
      };
    case "Stopped": {
      const failure = "a Stopped send carries no place or no failure";
      const index = demanded(outcome.index, failure);
      // The core sends the error's kind and message as two flat fields, which become one error
      // object here.
      const error = { kind: demanded(outcome.errorKind, failure), message: demanded(outcome.errorMessage, failure) };
      return { kind, index, error };
    }
    default:
      return { kind };
  }
}

export function fromCompletionRow(row: Loose<CompletionRow>): CompletionRow {
  const { kind } = row;
  switch (kind) {
    case "Member": {
      const failure = "a Member row lacks its member";
      // avatarUrl is the one field that may be missing, so it is passed on without a demand.
      return present({
        kind,
        userId: demanded(row.userId, failure),
        displayName: demanded(row.displayName, failure),
        avatarUrl: row.avatarUrl,
        initials: demanded(row.initials, failure),
        avatarIndex: demanded(row.avatarIndex, failure),
      });
    }
    case "Room": {
      const failure = "a Room row lacks its room";
      return { kind, roomId: demanded(row.roomId, failure), displayName: demanded(row.displayName, failure) };
    }
    case "Emoji": {
      const failure = "an Emoji row lacks its emoji";
      return { kind, emoji: demanded(row.emoji, failure), shortcode: demanded(row.shortcode, failure) };
    }
    case "Command": {
      // All four fields are demanded, since the row has no optional one.
      const failure = "a Command row lacks its command";
      return {
        kind,
        command: demanded(row.command, failure),
        name: demanded(row.name, failure),
        description: demanded(row.description, failure),
        section: demanded(row.section, failure),
      };
    }
    default:
      return { kind };
  }
}
