/*
 * Puts a room change into a name and the rest of a sentence, with an icon and a tone to match.
 * They are kept apart so that the name can be drawn in its own way; each sentence starts with a
 * space, as the two are joined directly. Joining, leaving and declining are told of the member,
 * the other changes of the sender.
 */
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import { nameInSentence } from "../../../common/controls/name-in-sentence.ts";
import type { SystemChange } from "../../../shared/core-port/messages.ts";

interface SystemSentence {
  /** Leads the line. */
  readonly name: string;
  /** Follows the name. */
  readonly sentence: string;
  readonly icon: GlyphName;
  readonly tone: "Success" | "Danger" | "Muted";
}

/**
 * `as const` keeps the literal types, without which the spreads below would not fit `icon` and
 * `tone`.
 */
const CAME = { icon: "ArrowRight", tone: "Success" } as const;
const WENT = { icon: "ArrowLeft", tone: "Danger" } as const;
const CHANGED = { icon: "PencilSimple", tone: "Muted" } as const;

/** A change to the room in words; `sender` made it. */
export function systemSentence(change: SystemChange, sender: string): SystemSentence {
  // Kinds without a member get an empty text, which their sentences don't use.
  const member = "member" in change ? nameInSentence(change.member) : "";
  const actor = nameInSentence(sender);
  switch (change.kind) {
    case "Joined":
      return { name: member, sentence: " joined.", ...CAME };
    case "Left":
      return { name: member, sentence: " left.", ...WENT };
    case "Invited":
      return { name: actor, sentence: ` invited ${member}.`, ...CAME };
    case "Declined":
      return { name: member, sentence: " declined the invitation.", ...WENT };
    case "Removed":
      return { name: actor, sentence: ` removed ${member}.`, ...WENT };
    case "Banned":
      return { name: actor, sentence: ` banned ${member}.`, ...WENT };
    case "Renamed":
      return { name: actor, sentence: changeOf("name", change.name), ...CHANGED };
    case "TopicChanged":
      return { name: actor, sentence: changeOf("topic", change.topic), ...CHANGED };
    case "Upgraded":
      return { name: actor, sentence: " moved the conversation here.", icon: "Clock", tone: "Muted" };
    case "MovedOn":
      // `SystemLine` looks for "a new room" in this sentence to place its button, so the two
      // wordings must change together.
      return { name: actor, sentence: " moved the conversation to a new room.", icon: "Clock", tone: "Muted" };
    case "Pinned":
      return { name: actor, sentence: " pinned a message.", icon: "PushPin", tone: "Muted" };
  }
}

/**
 * An empty value counts as removed, just like a missing one: "seeds" gives " changed the channel
 * name: seeds", "" gives " removed the channel name.".
 */
const changeOf = (what: string, value: string | undefined): string =>
  value ? ` changed the channel ${what}: ${value}` : ` removed the channel ${what}.`;
