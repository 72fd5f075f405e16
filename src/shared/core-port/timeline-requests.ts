import type { TimelineKey } from "../timeline-key.ts";
import type {
  CompletionList,
  CompletionRow,
  ComposerFile,
  FilesOutcome,
  PollLimits,
  PostedPoll,
  ReplyTarget,
  SendOutcome,
} from "./composing.ts";
import type { Gif, GifCategory, GifKeyState, GifPage } from "./gifs.ts";
import type { ItemId, PollAnswerId, SpaceId } from "./identifiers.ts";
import type { LongText } from "./messages.ts";
import type { LinkPreview } from "./reading.ts";
import type { Routes } from "./route.ts";

/** Reading the open timeline. Every request on a timeline fails unless its stream is followed. */
export interface TimelineRequests {
  /** Loads older rows; answers whether the timeline's start is reached. */
  paginateBackwards(key: TimelineKey, count: number): boolean;
  /** Loads newer rows; answers whether the room's newest event is reached. */
  paginateForwards(key: TimelineKey, count: number): boolean;
  /** The reader sees the newest row. It is named: others may be on their way to the page. */
  newestSeen(key: TimelineKey, itemId: ItemId): void;
  /** A row's picture, fitted into this many pixels. */
  timelinePicture(key: TimelineKey, itemId: ItemId, width: number, height: number): Uint8Array;
}

export const TIMELINE = {
  paginateBackwards: "timeline",
  paginateForwards: "timeline",
  newestSeen: "timeline, at once",
  timelinePicture: "timeline",
} as const satisfies Routes<TimelineRequests>;

/** The message box of the open timeline. */
export interface ComposerRequests {
  sendMarkdown(key: TimelineKey, markdown: string, reply?: ReplyTarget): SendOutcome;
  sendFiles(key: TimelineKey, files: readonly ComposerFile[], caption: string, reply?: ReplyTarget): FilesOutcome;
  retrySend(key: TimelineKey, itemId: ItemId): void;
  cancelSend(key: TimelineKey, itemId: ItemId): void;
  setTyping(key: TimelineKey, on: boolean): void;
  /** The text kept for the box; nothing when there is none. It needs no open timeline: that can wait for the homeserver. */
  draft(key: TimelineKey): string | undefined;
  keepDraft(key: TimelineKey, markdown: string): void;
  /** The largest file that the homeserver takes, in bytes; nothing when it doesn't say. */
  uploadLimit(): number | undefined;
  /** The rooms are those of the space, if one is given. */
  completions(key: TimelineKey, list: CompletionList, query: string, spaceId?: SpaceId): readonly CompletionRow[];
  completeBanned(key: TimelineKey, query: string): readonly CompletionRow[];
  completeOthers(key: TimelineKey, query: string): readonly CompletionRow[];
}

export const COMPOSER = {
  sendMarkdown: "core host",
  sendFiles: "core host",
  retrySend: "core host",
  cancelSend: "core host",
  setTyping: "core host",
  draft: "session",
  keepDraft: "session, nothing",
  uploadLimit: "session",
  completions: "core host",
  completeBanned: "composer",
  completeOthers: "composer",
} as const satisfies Routes<ComposerRequests>;

/** Acting on a message of the open timeline. */
export interface ActingRequests {
  /**
   * `from` is the text that the reader began with. Where the message has another by now, it stays, and the request fails with
   * kind "EditedSince".
   */
  editMessage(key: TimelineKey, itemId: ItemId, markdown: string, from: string): void;
  /** Adds the reader's reaction, or takes it away; answers whether it is there now. */
  react(key: TimelineKey, itemId: ItemId, reaction: string): boolean;
  deleteMessage(key: TimelineKey, itemId: ItemId): void;
  /** The message's text as markdown to edit. */
  editTextOf(key: TimelineKey, itemId: ItemId): string;
  /** The reader's last message that can be edited. */
  lastEditable(key: TimelineKey): ItemId | undefined;
}

export const ACTING = {
  editMessage: "core host",
  react: "composer",
  deleteMessage: "timeline, nothing",
  editTextOf: "timeline",
  lastEditable: "composer",
} as const satisfies Routes<ActingRequests>;

/** Long texts, polls, whole files and link previews of messages. */
export interface MessageContentRequests {
  /** The first portions of a message's text. Its row holds one. */
  longText(key: TimelineKey, itemId: ItemId, portions: number): LongText;
  /** All of a message's text, without formatting; spoilers have their signs. */
  wholeText(key: TimelineKey, itemId: ItemId): string;
  startPoll(key: TimelineKey, poll: PostedPoll): void;
  voteInPoll(key: TimelineKey, itemId: ItemId, answers: readonly PollAnswerId[]): void;
  removePollVote(key: TimelineKey, itemId: ItemId): void;
  endPoll(key: TimelineKey, itemId: ItemId): void;
  pollLimits(): PollLimits;
  /** The question's length as the limit counts it. */
  pollQuestionLength(text: string): number;
  pollIsComplete(question: string, answers: readonly string[]): boolean;
  timelineMedia(key: TimelineKey, itemId: ItemId): Uint8Array;
  linkPreview(key: TimelineKey, itemId: ItemId): LinkPreview | undefined;
  linkPicture(key: TimelineKey, itemId: ItemId, width: number, height: number): Uint8Array;
  /** Removes the previews for everyone. */
  removeLinkPreview(key: TimelineKey, itemId: ItemId): void;
}

export const MESSAGE_CONTENT = {
  longText: "timeline",
  wholeText: "timeline",
  startPoll: "core host",
  voteInPoll: "timeline, nothing",
  removePollVote: "timeline, nothing",
  endPoll: "timeline, nothing",
  pollLimits: "app",
  pollQuestionLength: "app",
  pollIsComplete: "app",
  timelineMedia: "timeline",
  linkPreview: "timeline",
  linkPicture: "timeline",
  removeLinkPreview: "timeline, nothing",
} as const satisfies Routes<MessageContentRequests>;

/** The GIF service, with the reader's own key. A region is two letters, or empty for none. */
export interface GifsRequests {
  gifKeyState(): GifKeyState;
  saveGifKey(key: string): void;
  removeGifKey(): void;
  gifCategories(region: string): readonly GifCategory[];
  gifTrending(page: number, region: string): GifPage;
  gifSearch(text: string, page: number, region: string): GifPage;
  gifPreview(url: string): Uint8Array;
  klipyGifBytes(url: string): Uint8Array;
  gifFavourites(): readonly Gif[];
  setGifFavourite(gif: Gif, on: boolean): void;
  sendGif(key: TimelineKey, gif: Gif, reply?: ReplyTarget): void;
}

export const GIFS = {
  gifKeyState: "app",
  saveGifKey: "app, nothing",
  removeGifKey: "app, nothing",
  gifCategories: "session",
  gifTrending: "session",
  gifSearch: "session",
  gifPreview: "session",
  klipyGifBytes: "session",
  gifFavourites: "session",
  setGifFavourite: "session, nothing",
  sendGif: "timeline, nothing",
} as const satisfies Routes<GifsRequests>;
