import type { EventId, ItemId, PollAnswerId, RoomId, UserId } from "./identifiers.ts";
import type { PersonFace } from "./people.ts";

/** A piece of a line of text with its own styles and meaning. */
export interface TextRun {
  readonly text: string;
  readonly bold: boolean;
  readonly italic: boolean;
  readonly underline: boolean;
  readonly strike: boolean;
  readonly code: boolean;
  readonly spoiler: boolean;
  /** The run mentions everyone in the room. */
  readonly roomMention: boolean;
  readonly command: boolean;
  /** The web address that the run leads to. */
  readonly link?: string;
  /** The person whom the run mentions. */
  readonly mention?: UserId;
}

/** A block of a formatted message, in reading order. */
export interface RichBlock {
  readonly kind: "Paragraph" | "Heading" | "ListItem" | "Code";
  readonly runs: readonly TextRun[];
  /** How many lists the block stands in. */
  readonly depth: number;
  readonly quoteDepth: number;
  /** A numbered list item's number; a bulleted one has none. */
  readonly ordinal?: number;
  readonly language?: string;
}

export interface MediaInfo {
  readonly kind: "Image" | "Sticker" | "Video" | "Audio" | "File";
  readonly filename: string;
  readonly mimetype?: string;
  /** In bytes. */
  readonly size?: number;
  /** The natural size of a picture or video, in pixels. */
  readonly width?: number;
  readonly height?: number;
  readonly durationMs?: number;
  readonly isVoice?: boolean;
  /** The loudness along a voice message. */
  readonly waveform?: readonly number[];
}

/** A message on one line, as lists and quotes show it. */
export interface MessageLine {
  readonly senderId: UserId;
  readonly senderName: string;
  readonly senderAvatarIndex: number;
  readonly senderInitials: string;
  readonly senderAvatarUrl?: string;
  readonly timestampMs: number;
  /** The text on one line; empty when the message has none. */
  readonly preview: string;
  readonly isEmote: boolean;
  readonly media?: MediaInfo;
  /** The root of the thread that the message stands in. */
  readonly threadRootId?: EventId;
}

/** The message that another one answers. Its sender and text are there once it is "Ready". */
export interface Reply {
  readonly kind: "Ready" | "Loading" | "Unavailable";
  readonly senderId?: UserId;
  readonly senderName?: string;
  readonly senderAvatarIndex?: number;
  readonly senderInitials?: string;
  readonly senderAvatarUrl?: string;
  readonly firstLine: readonly TextRun[];
  readonly media?: MediaInfo;
}

export interface ThreadSummary {
  readonly replyCount: number;
  readonly hasUnread: boolean;
  readonly latest?: MessageLine;
}

export interface PollAnswer {
  readonly id: PollAnswerId;
  readonly text: string;
  readonly votes: number;
  /** The answer's share of the votes. */
  readonly percent: number;
  /** The reader's vote includes it. */
  readonly isChosen: boolean;
  readonly isWinner: boolean;
}

export interface PollCardInfo {
  readonly question: string;
  readonly answers: readonly PollAnswer[];
  readonly maxSelections: number;
  readonly totalVotes: number;
  readonly hasEnded: boolean;
  readonly hasVoted: boolean;
  /** The results may be looked at before voting. */
  readonly isDisclosed: boolean;
  readonly showsResults: boolean;
  readonly endsAtMs?: number;
  readonly canEnd: boolean;
}

/** A line that tells how a poll ended. */
export interface PollEndInfo {
  readonly pollEventId: EventId;
  readonly question: string;
  readonly senderId: UserId;
  readonly senderName: string;
  readonly senderAvatarIndex: number;
  readonly endedAtMs: number;
  /** The texts of the answers with the most votes. */
  readonly winners: readonly string[];
  readonly winnerPercent: number;
}

/** A change to the room that stands among its messages. The sender made it. */
export type SystemChange =
  /** `member` is the name of whom it befell. */
  | {
      readonly kind: "Joined" | "Left" | "Invited" | "Declined" | "Removed" | "Banned";
      readonly member: string;
    }
  /** Without a new one the name was taken away. */
  | { readonly kind: "Renamed"; readonly name?: string }
  | { readonly kind: "TopicChanged"; readonly topic?: string }
  /** The room went on in this one. */
  | { readonly kind: "Upgraded"; readonly earlierRoomId: RoomId }
  | { readonly kind: "Pinned" | "MovedOn" };

export interface Reaction {
  /** The emoji, or another short text; of a picture, its content address. */
  readonly key: string;
  /** What a picture is called. */
  readonly name?: string;
  readonly count: number;
  readonly reactedByMe: boolean;
  readonly senders: readonly { readonly userId: UserId; readonly name: string }[];
}

/** "Hidden" ends the rows while a gap that is not loaded parts them from the room's newest messages. */
export type MessageItemKind =
  | "Message"
  | "Redacted"
  | "Other"
  | "UnableToDecrypt"
  | "System"
  | "TimelineStart"
  | "DateDivider"
  | "ReadMarker"
  | "Hidden";

/** Why a message can't be read here. */
export type Undecryptable =
  | "WaitingForKey"
  | "SentBeforeJoining"
  | "SenderIdentityReset"
  | "InsecureDevice"
  | "HistoryUnavailable"
  | "HistoryNeedsVerification"
  | "WithheldForUnverified"
  | "WithheldBySender";

export type SendState = "Sending" | "Sent" | "Failed";

/** Why a message was not sent, or why it has been waiting for long. */
export interface SendFailure {
  readonly kind:
    | "TooLong"
    | "FileTooLarge"
    | "NotAllowed"
    /** Something on the way to the homeserver answered in its place. */
    | "Blocked"
    | "NoFile"
    | "NotEncrypted"
    | "Refused"
    /** The homeserver doesn't answer, breaks, or asks to wait: the message goes out once that is over. */
    | "NoAnswer"
    | "ServerFault"
    /** The readers' homeserver doesn't answer its writer's, without which they could never open the message. */
    | "OtherServer"
    /** Its readers get no key to it: the writer has verified another identity of theirs, or they none of their devices. */
    | "TheirIdentityChanged"
    | "TheirDeviceUnverified"
    | "Busy";
  /** The homeserver's own words, or those of whatever failed. */
  readonly message: string;
  /** How many bytes the homeserver takes of a file, where one is too large and it says so. */
  readonly limit?: number | undefined;
}

/** A long message's text, as far as its reader wants it. */
export type LongText = Pick<MessageItem, "rich" | "isCut">;

/** A row of a timeline. */
export interface MessageItem {
  readonly itemId: ItemId;
  readonly kind: MessageItemKind;
  /** Absent until the server has the event, and for rows that are no event. */
  readonly eventId?: EventId;
  readonly senderId?: UserId;
  readonly senderName: string;
  readonly senderAvatarIndex?: number;
  readonly senderInitials?: string;
  readonly senderAvatarUrl?: string;
  readonly timestampMs?: number;
  readonly isOwn: boolean;
  /** The row shows what this device sent, before the server gave it back. */
  readonly isLocalEcho: boolean;
  /** The row goes on the message group of the row before it. */
  readonly continuesGroup: boolean;
  /** The message mentions the reader or a word of theirs. */
  readonly isHighlighted: boolean;
  readonly isEdited: boolean;
  readonly isEmote: boolean;
  /** The plain text, possibly of several lines. */
  readonly body: string;
  readonly rich: readonly RichBlock[];
  /** The message has more text than `body` and `rich` hold. */
  readonly isCut?: boolean;
  /** The first web address in the text. */
  readonly link?: string;
  readonly media?: MediaInfo;
  /** The picture may join the mosaic of the row before it. */
  readonly joinsMosaic: boolean;
  /** Another number whenever the message's content is another. */
  readonly contentRevision: number;
  readonly poll?: PollCardInfo;
  readonly pollEndLines: readonly PollEndInfo[];
  readonly reply?: Reply;
  /** The event that the message answers. */
  readonly replyEventId?: EventId;
  /** The thread that hangs on this message. */
  readonly thread?: ThreadSummary;
  /** The root of the thread that this message stands in. */
  readonly threadRootId?: EventId;
  readonly undecryptable?: Undecryptable;
  /** It came in the clear, though its room was encrypted by then: nobody can say that it is its sender's. */
  readonly isInTheClear?: boolean;
  readonly sendState: SendState;
  readonly sendFailure?: SendFailure;
  /** 0 to 100 while a file of the message goes up. */
  readonly uploadPercent?: number;
  readonly reactions: readonly Reaction[];
  /** Who has read up to this row; of many the latest. */
  readonly readBy: readonly PersonFace[];
  /** How many more have. */
  readonly furtherReaders?: number;
  readonly canReply: boolean;
  readonly canEdit: boolean;
  readonly canDelete: boolean;
  readonly system?: SystemChange;
}
