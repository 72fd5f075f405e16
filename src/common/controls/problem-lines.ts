import { CoreError } from "../../shared/core-error.ts";

/** What a view says of a failed request, by the kind of the core error. */
export type ProblemLines = Readonly<Record<string, string>>;

/** The homeserver's own failures, with which the problem lines of every view that asks it begin. */
export const SERVER_PROBLEMS = {
  Network: "The homeserver could not be reached.",
  RateLimited: "The homeserver asks to wait before the next try.",
  Server: "The homeserver failed. Try again later.",
} as const satisfies ProblemLines;

/** The line for a failure; none when it is no core error, or of a kind that the lines lack. */
export function problemLineOf(lines: ProblemLines, error: unknown): string | undefined {
  if (!(error instanceof CoreError) || !Object.hasOwn(lines, error.kind)) return undefined;
  // The core says for how long.
  const [wait] = error.kind === "RateLimited" ? (/ for \d+ \w+$/.exec(error.message) ?? []) : [];
  return wait ? `The homeserver asks to wait${wait} before the next try.` : lines[error.kind];
}
