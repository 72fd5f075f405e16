import type { EventId, UserId } from "./identifiers.ts";
import type { MediaInfo, MessageItem, MessageLine, Reply, ThreadSummary } from "./messages.ts";
import type { RoomPlace, RoomSummary } from "./rooms.ts";

/** A message that mentions the reader, as the inbox lists it. */
export interface InboxMention {
  readonly room: RoomSummary;
  readonly eventId: EventId;
  readonly message: MessageLine;
  readonly place?: RoomPlace;
  readonly reply?: Reply;
}

export interface MentionsPage {
  readonly mentions: readonly InboxMention[];
  /** Where the next page begins, for the core to read again; absent on the last one. */
  readonly nextFrom?: string;
}

export interface RoomPins {
  /** The pinned messages, newest first. */
  readonly pinned: readonly EventId[];
  /** There are pins that the reader has not seen. */
  readonly unseen: boolean;
}

export interface PinnedList {
  /** The pinned messages loaded so far. */
  readonly messages: readonly MessageItem[];
  /** How many are still loading. */
  readonly loading: number;
  readonly failed: number;
}

export interface ThreadEntry extends ThreadSummary {
  readonly rootEventId: EventId;
  readonly root: MessageLine;
}

export type SearchContent = "Link" | "File" | "Picture" | "Video";
export type SearchAuthorType = "Person" | "Bot";
export type SearchSort = "Newest" | "Oldest" | "MostRelevant";

export interface SearchFilters {
  readonly from: readonly UserId[];
  readonly mentions: readonly UserId[];
  readonly has: readonly SearchContent[];
  readonly authorTypes: readonly SearchAuthorType[];
  readonly pinned?: boolean;
  /** Only messages sent at or after this time. */
  readonly fromMs?: number;
  /** Only messages sent before this time. */
  readonly untilMs?: number;
}

/** A filter as it stands in the search field. Its day is what the reader wrote. */
export type SearchChip =
  | { readonly kind: "Person"; readonly key: "from" | "mentions"; readonly userId: UserId }
  | { readonly kind: "Content"; readonly content: SearchContent }
  | { readonly kind: "Day"; readonly key: "before" | "after" | "on"; readonly day: string }
  | { readonly kind: "AuthorType"; readonly authorType: SearchAuthorType }
  | { readonly kind: "Pinned"; readonly pinned: boolean };

export interface SearchQuery {
  readonly words: string;
  readonly filters: SearchFilters;
}

/** Typed search words, taken apart. */
export interface ParsedSearch extends SearchQuery {
  /** The filters in the order in which they were typed. The other words are what none of them took. */
  readonly chips: readonly SearchChip[];
}

/** A piece of a found message's text. */
export interface HitRun {
  readonly text: string;
  /** The piece is what was searched for. */
  readonly isMatch: boolean;
}

export interface SearchHit {
  readonly eventId: EventId;
  readonly message: MessageLine;
  /** The text in order, or the part of it around the first match. */
  readonly runs: readonly HitRun[];
}

/** What was found in one room. */
export interface RoomHits {
  readonly room: RoomSummary;
  /** How many there are. `moreSearchHits` gives those that are not among the hits. */
  readonly count: number;
  /** The first of them. */
  readonly hits: readonly SearchHit[];
}

export interface SearchResults {
  /** Not all is found yet: `moreSearchResults` waits for more, or asks the homeserver on where it was left. */
  readonly left?: "Coming" | "OnHomeserver";
  readonly rooms: readonly RoomHits[];
}

export interface RoomFile {
  readonly eventId: EventId;
  /** The message that carries the file. */
  readonly message: MessageLine;
  readonly media: MediaInfo;
}

/** What has happened to a room's files since somebody looks at them. */
export interface FileNews {
  /** Those that have come, the newest first. */
  readonly files: readonly RoomFile[];
  /** The messages that were deleted, whether they carried files or not. */
  readonly deleted: readonly EventId[];
}

export interface RoomFilePage {
  readonly files: readonly RoomFile[];
  readonly hasMore: boolean;
}

/** What a linked web page tells of itself. */
export interface LinkPreview {
  readonly url: string;
  readonly siteName?: string;
  readonly author?: string;
  readonly title?: string;
  readonly description?: string;
  readonly themeColour?: string;
  readonly hasPicture: boolean;
  readonly isVideo: boolean;
  /** The page's own player, which can be framed. */
  readonly player?: { readonly url: string };
}
