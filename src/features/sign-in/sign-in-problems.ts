/*
 * Turns a failed sign-in into a sentence for the reader, looked up by the kind of the error. A
 * line is either fixed text or a function that works the error's message into it.
 */
import { type ProblemLines, problemLineOf, SERVER_PROBLEMS, withReason } from "../../common/controls/problem-lines.ts";

/**
 * With the message "words" this gives "The homeserver refused the sign-in: words."
 */
const REFUSED = withReason("The homeserver refused the sign-in");

/**
 * The shared server lines are spread first, so that an entry below replaces the one of the same
 * kind.
 */
const PROBLEMS: ProblemLines = {
  ...SERVER_PROBLEMS,
  // The message is added only if it starts with "Talvero " and is dropped otherwise: "words"
  // leaves just the shared line.
  Network: (tried) => `${SERVER_PROBLEMS.Network}${tried.startsWith("Talvero ") ? ` ${tried}` : ""}`,
  WrongPassword: "The user name or the password is wrong.",
  NotOffered: "This homeserver is too old for Talvero. Whoever runs it can bring it up to date.",
  InvalidServerName: "That is neither a server name nor a homeserver's address.",
  RoomAddress:
    "That leads to a room. Your homeserver stands at the end of your user name, as example.org does in @ada:example.org.",
  Discovery: (tried) => `No homeserver was found under that name. ${tried}`,
  Certificate: (fault) => `There is no safe way to the homeserver. ${fault}`,
  Unencrypted: (remedy) =>
    `That homeserver can only be reached without encryption: others on the way may read along. ${remedy}`,
  Forbidden: REFUSED,
  LoginFailed: REFUSED,
  OtherAccount: "That was another account. Sign in with the one named above.",
  NoBrowser: "The browser could not be opened.",
  NoSecretService:
    "Talvero keeps its keys in the desktop's password store, which doesn't answer. Unlock it, or install one (the package gnome-keyring) and log in to your desktop again.",
  DiskFull: "The disk is full. Make some room, then try again.",
};

/**
 * Stands outside the table because no error comes with it: the server answered, but with no usable
 * way.
 */
export const NO_WAY_PROBLEM = "This homeserver offers no sign-in Talvero can use.";
const OTHER_PROBLEM = "Something went wrong. The log holds the details.";

/** What the reader is told of a failed sign-in. */
export const problemOf = (error: unknown): string => problemLineOf(PROBLEMS, error) ?? OTHER_PROBLEM;
