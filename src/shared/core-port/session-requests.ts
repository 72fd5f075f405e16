import type { OwnDevice, ResetConfirmation, SignOutRoute } from "./encryption.ts";
import type { DeviceId, EventId, FlowId, RoomId, SpaceId, UserId } from "./identifiers.ts";
import type { MessageLine } from "./messages.ts";
import type { CustomStatus, CustomStatusLimits, PresenceScope, StatusChoice } from "./people.ts";
import type {
  MentionsPage,
  ParsedSearch,
  RoomFilePage,
  SearchFilters,
  SearchHit,
  SearchResults,
  SearchSort,
} from "./reading.ts";
import type { Place, Removal, RoomListing, RoomMode, SwitchEntry, SwitchResults } from "./rooms.ts";
import type { Routes } from "./route.ts";

/** What every part of the window asks for. */
export interface WorkspaceRequests {
  /** The picture at a Matrix content address, as a square of `size` pixels. */
  avatar(url: string, size: number): Uint8Array;
  markRead(roomId: RoomId): void;
  /** Loads a message with those round it: the room's timeline then opens around it without waiting for the homeserver. */
  loadAround(roomId: RoomId, eventId: EventId): void;
  /** Nothing when no list shows the room. */
  roomPlace(roomId: RoomId): RoomListing | undefined;
  /** The space on the rail that shows a joined space: itself, or the one whose category it is. */
  spacePlace(spaceId: SpaceId): SpaceId | undefined;
  /** Tells of each removal once. Nothing where the reader has left the room or space by themselves. */
  removal(roomId: RoomId | SpaceId): Removal | undefined;
  /** The people whose presence is followed for the scope, in place of those named before. */
  watchPresence(scope: PresenceScope, userIds: readonly UserId[]): void;
  /** Has everything that waits for the network try at once. */
  reconnect(): void;
  /** Keeps what stands in for the page at the next start, a `StandIn` as JSON. */
  keepStandIn(standIn: string): void;
}

export const WORKSPACE = {
  avatar: "session",
  markRead: "session, nothing",
  loadAround: "session, nothing",
  roomPlace: "session",
  spacePlace: "session",
  removal: "session",
  watchPresence: "session, at once",
  reconnect: "session, at once",
  keepStandIn: "session, nothing",
} as const satisfies Routes<WorkspaceRequests>;

export interface StatusRequests {
  setStatus(choice: StatusChoice): void;
  /** The reader has left the computer alone for a while. */
  setIdle(idle: boolean): void;
  setPresencePaused(paused: boolean): void;
  /** An absent status clears it. An absent time lets it stand. */
  setCustomStatus(status?: CustomStatus, clearAtMs?: number): void;
  customStatusLimits(): CustomStatusLimits;
}

export const STATUS = {
  setStatus: "session, nothing",
  setIdle: "session, at once",
  setPresencePaused: "session, at once",
  setCustomStatus: "session, nothing",
  customStatusLimits: "session",
} as const satisfies Routes<StatusRequests>;

export interface InboxRequests {
  /** The page that begins at `from`, or the first. */
  inboxMentions(from?: string): MentionsPage;
  removeMention(eventId: EventId): void;
  markAllRead(roomIds: readonly RoomId[]): void;
  /** Nothing when the room follows the default. */
  roomMode(roomId: RoomId): RoomMode | undefined;
  /** An absent mode returns the room to the default. */
  setRoomMode(roomId: RoomId, mode?: RoomMode): void;
  /** An absent end lets the mute stand until `unmute`. */
  muteUntil(roomId: RoomId, endMs?: number): void;
  unmute(roomId: RoomId): void;
}

export const INBOX = {
  inboxMentions: "session",
  removeMention: "session, nothing",
  markAllRead: "session, nothing",
  roomMode: "session",
  setRoomMode: "session, nothing",
  muteUntil: "session, nothing",
  unmute: "session, nothing",
} as const satisfies Routes<InboxRequests>;

/** Recovery, verification and the reader's devices. */
export interface EncryptionRequests {
  /** Answers the new recovery key. */
  setUpRecovery(): string;
  startIdentityReset(): ResetConfirmation;
  /** Answers the new recovery key. */
  finishIdentityReset(password?: string): string;
  cancelIdentityReset(): void;
  recover(recoveryKey: string): void;
  /** Answers the new recovery key. */
  changeRecoveryKey(): string;
  /** The reader has the new recovery key. Until then it counts as one that nobody has, from the next start on. */
  recoveryKeySaved(): void;
  /** The compared emoji match. */
  confirmVerification(): void;
  declineVerification(): void;
  declineRequest(flowId: FlowId): void;
  withdrawVerification(userId: UserId): void;
  devices(): readonly OwnDevice[];
  renameDevice(deviceId: DeviceId, name: string): void;
  deviceSignOutRoute(deviceId: DeviceId): SignOutRoute;
  signOutDevice(deviceId: DeviceId, password?: string): void;
}

export const ENCRYPTION = {
  setUpRecovery: "session",
  startIdentityReset: "core host, in session",
  finishIdentityReset: "core host",
  cancelIdentityReset: "core host",
  recover: "session, nothing",
  changeRecoveryKey: "session",
  recoveryKeySaved: "session, nothing",
  confirmVerification: "core host",
  declineVerification: "core host",
  declineRequest: "session, nothing",
  withdrawVerification: "session, nothing",
  devices: "session",
  renameDevice: "session, nothing",
  deviceSignOutRoute: "session",
  signOutDevice: "session, nothing",
} as const satisfies Routes<EncryptionRequests>;

export interface QuickSwitcherRequests {
  /** The text is what the reader typed, with the mark for its scope. */
  switchResults(text: string): SwitchResults;
  previousChannels(): readonly SwitchEntry[];
}

export const QUICK_SWITCHER = {
  switchResults: "session",
  previousChannels: "session",
} as const satisfies Routes<QuickSwitcherRequests>;

/** Pins, threads, search and files of a room. */
export interface ReadingToolsRequests {
  pinMessage(roomId: RoomId, eventId: EventId): void;
  unpinMessage(roomId: RoomId, eventId: EventId): void;
  /** The reader has seen the room's pins. */
  seePins(roomId: RoomId): void;
  threadRoot(roomId: RoomId, rootEventId: EventId): MessageLine;
  /** Answers whether the last page is loaded. The room's thread list must be followed. */
  loadMoreThreads(roomId: RoomId): boolean;
  searchMessages(place: Place, roomId: RoomId, words: string, filters: SearchFilters, sort: SearchSort): SearchResults;
  /** All results of the last search once there are more, or it is known that there are none. */
  moreSearchResults(): SearchResults | undefined;
  /** The next hits of the last search in a room, after as many as were given. */
  moreSearchHits(roomId: RoomId): readonly SearchHit[];
  parseSearchWords(roomId: RoomId, text: string): ParsedSearch;
  /** Opens the room's file listing in place of the one open before. */
  openRoomFiles(roomId: RoomId): void;
  loadMoreRoomFiles(roomId: RoomId): RoomFilePage;
  roomFilePicture(roomId: RoomId, eventId: EventId, width: number, height: number): Uint8Array;
  closeRoomFiles(roomId: RoomId): void;
  messageLink(roomId: RoomId, eventId: EventId): string;
}

export const READING_TOOLS = {
  pinMessage: "session, nothing",
  unpinMessage: "session, nothing",
  seePins: "session, nothing",
  threadRoot: "session",
  loadMoreThreads: "core host",
  searchMessages: "session",
  moreSearchResults: "session",
  moreSearchHits: "session",
  parseSearchWords: "session",
  openRoomFiles: "core host, in session",
  loadMoreRoomFiles: "core host",
  roomFilePicture: "core host",
  closeRoomFiles: "core host",
  messageLink: "session",
} as const satisfies Routes<ReadingToolsRequests>;
