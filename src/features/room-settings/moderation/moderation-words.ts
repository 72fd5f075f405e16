import { shortDayText } from "../../../common/controls/time-texts.ts";
import type { ModeratedPerson } from "../../../shared/core-port/people.ts";
import type { ListKind } from "./use-moderated-list.ts";

/** What the pages of invited and of banned people say. */
export const LIST_WORDS: Readonly<Record<ListKind, Readonly<Record<"label" | "empty" | "action", string>>>> = {
  Invites: { label: "Invited people", empty: "No one is invited and waiting to join.", action: "Revoke" },
  Bans: { label: "Banned people", empty: "No one is banned.", action: "Unban" },
};

/** Who invited or banned the person, with the day of the invitation or the reason of the ban. */
export function byLineOf(kind: ListKind, { by, atMs, reason }: Omit<ModeratedPerson, "person">): string | undefined {
  const who = by ? ` by ${by.displayName}` : "";
  const more =
    kind === "Invites" ? atMs !== undefined && ` on ${shortDayText(atMs)}` : reason !== undefined && `: ${reason}`;
  if (!who && !more) return undefined;
  return `${kind === "Invites" ? "Invited" : "Banned"}${who}${more || ""}`;
}
