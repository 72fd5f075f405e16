import type { CustomStatus, OwnStatus, StatusChoice } from "../../../shared/core-port/people.ts";
import type { StatusPresence } from "./status-dot.tsx";

/** What each status is called. */
export const STATUS_WORDS: Readonly<Record<StatusChoice, string>> = {
  Online: "Online",
  Idle: "Idle",
  DoNotDisturb: "Do Not Disturb",
  Invisible: "Invisible",
};

/** What each dot says, for whoever can't see it. */
export const DOT_WORDS: Readonly<Record<StatusPresence, string>> = { ...STATUS_WORDS, Offline: "Offline" };

/** A custom status on one line; none when both its texts are empty. */
export function customStatusText({ emoji, text }: CustomStatus): string | undefined {
  return [emoji, text].filter(Boolean).join(" ") || undefined;
}

/** The dot of a status that the reader picks. Who is invisible looks offline, as they do to others. */
export function statusChoiceDot(choice: StatusChoice): StatusPresence {
  return choice === "Invisible" ? "Offline" : choice;
}

/** The dot on the reader's own face. */
export function ownStatusDot(status: Pick<OwnStatus, "panelDot"> | undefined): StatusPresence | undefined {
  return status?.panelDot && statusChoiceDot(status.panelDot);
}
