import { type ProblemLines, problemLineOf, SERVER_PROBLEMS } from "../../common/controls/problem-lines.ts";
import { CoreError } from "../../shared/core-error.ts";

const REFUSED = "The homeserver refused the sign-in.";

const PROBLEMS: ProblemLines = {
  ...SERVER_PROBLEMS,
  WrongPassword: "The user name or the password is wrong.",
  InvalidServerName: "That is neither a server name nor a homeserver's address.",
  Discovery: "No homeserver was found under that name.",
  Certificate: "There is no safe way to the homeserver.",
  Unencrypted: "That homeserver can only be reached without encryption: others on the way may read along.",
  Forbidden: REFUSED,
  LoginFailed: REFUSED,
  OtherAccount: "That was another account. Sign in with the one named above.",
  NoBrowser: "The browser could not be opened.",
  NoSecretService:
    "Talvero keeps its keys in the desktop's password store, which doesn't answer. Unlock it, or install one (the package gnome-keyring) and log in to your desktop again.",
  DiskFull: "The disk is full. Make some room, then try again.",
};

export const NO_WAY_PROBLEM = "This homeserver offers no sign-in Talvero can use.";
/** What was tried, or what can be done: the core goes on with that. */
const EXPLAINED = ["Discovery", "Certificate", "Unencrypted"];

const OTHER_PROBLEM = "Something went wrong. The log holds the details.";

/** What the reader is told of a failed sign-in. */
export function problemOf(error: unknown): string {
  const line = problemLineOf(PROBLEMS, error) ?? OTHER_PROBLEM;
  return error instanceof CoreError && EXPLAINED.includes(error.kind) ? `${line} ${error.message}` : line;
}
