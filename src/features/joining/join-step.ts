import { type ProblemLines, problemLineOf, SERVER_PROBLEMS } from "../../common/controls/problem-lines.ts";
import type { RoomPreview } from "../../shared/core-port/rooms.ts";
import { PERMALINK_HOST } from "../../shared/markup/document.ts";

/** How far the reader is on the way into a room by its address. */
export interface JoinStep {
  readonly busy?: "Finding" | "Joining";
  readonly found?: {
    /** The text that was looked up. */
    readonly address: string;
    readonly preview: RoomPreview;
  };
  readonly problem?: string;
}

export const JOIN_START: JoinStep = {};

export const mayFind = ({ busy }: JoinStep, address: string): boolean => busy === undefined && address.trim() !== "";

export const mayJoin = ({ busy, found }: JoinStep): boolean => busy === undefined && found !== undefined;

/** The address was edited: what was said of the one before goes, and a call that runs goes on. */
export const editedStep = ({ busy }: JoinStep): JoinStep => (busy === undefined ? JOIN_START : { busy });

const NO_ROOM = "No room was found at that address.";

const ROOM_PROBLEMS: ProblemLines = {
  ...SERVER_PROBLEMS,
  OtherServer: "The room's server doesn't answer yours. Try again later.",
};

const FIND_PROBLEMS: ProblemLines = {
  ...ROOM_PROBLEMS,
  InvalidAddress: `That is not a room's address. Use #name:server, a ${PERMALINK_HOST} link or a matrix: link.`,
  NotFound: NO_ROOM,
  Forbidden: "This room shows itself only to the people invited to it.",
};

const JOIN_PROBLEMS: ProblemLines = {
  ...ROOM_PROBLEMS,
  NotFound: NO_ROOM,
  Forbidden: "You need an invitation to join this room, or you were banned from it.",
};

export const findProblemOf = (error: unknown): string =>
  problemLineOf(FIND_PROBLEMS, error) ?? "The room could not be found. The log holds the details.";

export const joinProblemOf = (error: unknown): string =>
  problemLineOf(JOIN_PROBLEMS, error) ?? "The room could not be joined. The log holds the details.";
