import { CoreError } from "../../shared/core-error.ts";

/** What a view says of a failed request, by the kind of the core error. Some lines go on with the core's own words. */
export type ProblemLines = Readonly<Record<string, string | ((reason: string) => string)>>;

/** A sentence that ends with the homeserver's own reason, where it gives one. */
export const withReason =
  (refused: string) =>
  (reason: string): string =>
    reason.startsWith("the homeserver ") ? `${refused}.` : `${refused}: ${reason}.`;

/** The homeserver's own failures, with which the problem lines of every view that asks it begin. */
export const SERVER_PROBLEMS = {
  Network: "The homeserver could not be reached.",
  RateLimited: (reason: string) =>
    `The homeserver asks to wait${/ for \d+ \w+$/.exec(reason)?.[0] ?? ""} before the next try.`,
  Server: "The homeserver failed. Try again later.",
  OtherServer: "Another server doesn't answer your homeserver. Try again later.",
  Refused: withReason("The homeserver refused"),
} as const satisfies ProblemLines;

/** The line for a failure; none when it is no core error, or of a kind that the lines lack. */
export function problemLineOf(lines: ProblemLines, error: unknown): string | undefined {
  if (!(error instanceof CoreError) || !Object.hasOwn(lines, error.kind)) return undefined;
  const line = lines[error.kind];
  return typeof line === "function" ? line(error.message) : line;
}
