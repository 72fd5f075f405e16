import type { Rejection } from "../core-error.ts";
import type { ComposerCommand, ModeratingCommand } from "../slash-commands.ts";
import type { ItemId, RoomId, UserId } from "./identifiers.ts";
import type { Face } from "./people.ts";

/** The message that a sent one answers. */
export interface ReplyTarget {
  readonly itemId: ItemId;
  /** The reply mentions the answered message's author. */
  readonly mentionsAuthor: boolean;
}

/** A file on its way into a message. */
export interface ComposerFile {
  readonly bytes: Uint8Array;
  readonly name: string;
  readonly mimeType: string;
  readonly width?: number;
  readonly height?: number;
  readonly durationMs?: number;
  /** Of a film: what it shows before it plays, as a picture file. */
  readonly picture?: Uint8Array;
}

/** Why a command was not run. */
export type CommandRefusal =
  | { readonly reason: "NeedsText" | "NotAllowed" | "NoPerson" | "WithFiles" }
  /** The person is whom the command names. */
  | { readonly reason: "NotInRoom" | "SeveralPeople"; readonly person: string }
  /** What was typed is no command, but looks like a slip for this one. */
  | { readonly reason: "Mistyped"; readonly typed: string };

type RefusedCommand = { readonly kind: "Refused"; readonly command: ComposerCommand } & CommandRefusal;

/** What became of a text that the reader sent, or what is left for the page to do after its command. */
export type SendOutcome =
  | { readonly kind: "Sent" | "Blank" | "Leave" }
  /** The command wrote to somebody in this conversation. */
  | { readonly kind: "Messaged"; readonly roomId: RoomId }
  | RefusedCommand
  /** The page asks the reader before the person is moderated. */
  | {
      readonly kind: "Moderate";
      readonly command: ModeratingCommand;
      readonly userId: UserId;
      readonly displayName: string;
      readonly reason?: string;
    };

/** A file over the upload limit, by its place in the list sent. */
export interface OversizedFile {
  readonly index: number;
  /** In bytes. */
  readonly size: number;
}

export type FilesOutcome =
  | { readonly kind: "Sent" }
  /** Nothing was sent: the text with them is a command that shapes no caption. */
  | RefusedCommand
  /** Nothing was sent. The limit is in bytes. */
  | { readonly kind: "TooLarge"; readonly limit: number; readonly oversized: readonly OversizedFile[] }
  /** The files before this place were sent. */
  | { readonly kind: "Stopped"; readonly index: number; readonly error: Rejection };

export type CompletionList = "Emoji" | "Members" | "Rooms" | "Commands";

/** A row that completes what the reader types. */
export type CompletionRow =
  | ({ readonly kind: "Member"; readonly userId: UserId; readonly displayName: string } & Face)
  | { readonly kind: "RoomMention" | "HereMention" }
  | { readonly kind: "Room"; readonly roomId: RoomId; readonly displayName: string }
  | { readonly kind: "Emoji"; readonly emoji: string; readonly shortcode: string }
  | {
      readonly kind: "Command";
      readonly command: ComposerCommand;
      /** As typed after the slash. */
      readonly name: string;
      readonly description: string;
      readonly section: "FrequentlyUsed" | "BuiltIn";
    };

export type PollDuration = "OneHour" | "FourHours" | "EightHours" | "TwentyFourHours" | "ThreeDays" | "OneWeek";

/** A poll as the reader posts it. */
export interface PostedPoll {
  readonly question: string;
  readonly answers: readonly string[];
  readonly allowsMultiple: boolean;
  readonly duration: PollDuration;
}

export interface PollLimits {
  readonly minAnswers: number;
  readonly maxAnswers: number;
  readonly maxQuestionLength: number;
}
