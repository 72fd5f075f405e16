import type { CoreError } from "../../shared/core-error.ts";
import type { Account, ClosingKind } from "../../shared/core-port/account.ts";
import type { AccountRequests, AppRequests } from "../../shared/core-port/app-requests.ts";
import type {
  EncryptionNotice,
  IncomingRequest,
  RecoveryStatus,
  RecoveryStep,
  VerificationStage,
  VerificationStart,
} from "../../shared/core-port/encryption.ts";
import type { EventId, ItemId, RoomId, SpaceId, UserId } from "../../shared/core-port/identifiers.ts";
import type { MessageItem } from "../../shared/core-port/messages.ts";
import type {
  Friend,
  MemberGroups,
  OwnProfile,
  OwnStatus,
  PersonPresence,
  StatusRefusal,
  TypingPerson,
} from "../../shared/core-port/people.ts";
import type { FileNews, PinnedList, RoomFilePage, RoomPins, ThreadEntry } from "../../shared/core-port/reading.ts";
import type {
  DirectMessagesRequests,
  DirectoryRequests,
  InvitingRequests,
  ModerationRequests,
  PeopleRequests,
  ProfileEditRequests,
  RolesRequests,
  RoomActionsRequests,
  RoomSettingsRequests,
} from "../../shared/core-port/room-requests.ts";
import type { Rail, RoomUnread, SpaceTree, UnreadRoom } from "../../shared/core-port/rooms.ts";
import type {
  EncryptionRequests,
  InboxRequests,
  QuickSwitcherRequests,
  ReadingToolsRequests,
  StatusRequests,
  WorkspaceRequests,
} from "../../shared/core-port/session-requests.ts";
import type {
  ActingRequests,
  ComposerRequests,
  GifsRequests,
  MessageContentRequests,
  TimelineRequests,
} from "../../shared/core-port/timeline-requests.ts";
import type { ListDiff } from "../../shared/list-diff.ts";
import type { TimelineKey } from "../../shared/timeline-key.ts";
import type { OnPage, RoomSummary } from "./page-records.ts";
import type { ReadableStore } from "./readable-store.ts";
import type { ReaderSettings } from "./settings/reader-settings.ts";

/** The requests of a family as the page calls them. A refused one fails with a `CoreError`. */
export type Calls<Family> = {
  readonly [Method in keyof Family]: Family[Method] extends (...args: infer Args) => infer Answer
    ? (...args: Args) => Promise<OnPage<Answer>>
    : never;
};

/** Ends a following. Nothing is told of an end that the page itself asked for. */
export type Cancel = () => void;

/** Follows something that may end by itself; an end without an error is a plain one. */
interface Ending {
  ended(error?: CoreError): void;
}

interface MembersFollower extends Ending {
  list(groups: MemberGroups): void;
}

interface PinnedFollower extends Ending {
  list(pinned: PinnedList): void;
}

export interface ThreadsFollower extends Ending {
  threads(entries: readonly ThreadEntry[]): void;
}

export interface TimelineFollower extends Ending {
  rows(batch: readonly ListDiff<MessageItem>[]): void;
}

export interface StageFollower extends Ending {
  stage(stage: VerificationStage): void;
}

/** A room's open list of threads. Once it is closed, or another one was opened, its calls fail. */
export interface ThreadListing {
  /** Gives whether the last page is loaded. */
  loadMore(): Promise<boolean>;
  close(): void;
}

/** A room's open list of files. Once it is closed, or another one was opened, its calls fail. */
export interface RoomFilesListing {
  loadMore(): Promise<RoomFilePage>;
  picture(eventId: EventId, width: number, height: number): Promise<Uint8Array>;
  close(): void;
}

interface PeopleCore extends Calls<PeopleRequests> {
  readonly followMembers: (roomId: RoomId, follower: MembersFollower) => Cancel;
}

export interface StatusCore extends Calls<StatusRequests> {}
export interface ProfileEditCore extends Calls<ProfileEditRequests> {}
interface RoomActionsCore extends Calls<RoomActionsRequests> {}
interface RoomSettingsCore extends Calls<RoomSettingsRequests> {}
interface InvitingCore extends Calls<InvitingRequests> {}
interface DirectoryCore extends Calls<DirectoryRequests> {}
/** `deleteChannel` fails with a `ChannelDeletionError` where the core names the step that failed. */
interface ModerationCore extends Calls<ModerationRequests> {}
interface RolesCore extends Calls<RolesRequests> {}
interface DirectMessagesCore extends Calls<DirectMessagesRequests> {}
interface QuickSwitcherCore extends Calls<QuickSwitcherRequests> {}
interface MessageContentCore extends Calls<MessageContentRequests> {}

type ListingRequest = "loadMoreThreads" | "openRoomFiles" | "loadMoreRoomFiles" | "roomFilePicture" | "closeRoomFiles";

interface ReadingToolsCore extends Calls<Omit<ReadingToolsRequests, ListingRequest>> {
  /** The room's pins: the same store at every ask. */
  readonly roomPins: (roomId: RoomId) => ReadableStore<RoomPins | undefined>;
  readonly followPinned: (roomId: RoomId, follower: PinnedFollower) => Cancel;
  /** Opens the room's thread list in place of the one open before. */
  readonly openThreadList: (roomId: RoomId, follower: ThreadsFollower) => ThreadListing;
  /** What has happened to the room's files since it is read: the same store at every ask. */
  readonly newFiles: (roomId: RoomId) => SessionReading<FileNews>;
  /** Hears which messages are deleted from now on, in whatever room. */
  readonly followDeletions: (listener: (eventIds: readonly EventId[]) => void) => Cancel;
  /** Opens the room's file list in place of the one open before. */
  readonly openRoomFiles: (roomId: RoomId) => RoomFilesListing;
}

type RegionalRequest = "gifCategories" | "gifTrending" | "gifSearch";

/** The GIF service. The core is told the system's region with each search. */
interface GifsCore extends Calls<Omit<GifsRequests, RegionalRequest>> {
  readonly gifCategories: () => ReturnType<Calls<GifsRequests>["gifCategories"]>;
  readonly gifTrending: (page: number) => ReturnType<Calls<GifsRequests>["gifTrending"]>;
  readonly gifSearch: (text: string, page: number) => ReturnType<Calls<GifsRequests>["gifSearch"]>;
}

/** A value of the session's: none until the core has told it, and again once nobody reads it. */
export type SessionReading<Value> = ReadableStore<OnPage<Value> | undefined>;

/** A space's rooms. The page keeps them for whoever comes back to the space. */
export interface KeptSpaceTree extends SpaceTree {
  /** Nobody has followed the space since, and it may list others by now. */
  readonly isOld?: boolean;
}

/** A list of rooms; it is followed while it is read and empty before. */
export type RoomListReading = ReadableStore<readonly RoomSummary[]>;

/**
 * The page's one way to the core host, and through it to the Matrix core. Every member can be kept and called apart
 * from the object.
 */
export interface Core
  extends Calls<AccountRequests>,
    Calls<AppRequests>,
    Calls<WorkspaceRequests>,
    Calls<TimelineRequests>,
    Calls<ComposerRequests>,
    Calls<ActingRequests>,
    Calls<InboxRequests>,
    Calls<EncryptionRequests>,
    PeopleCore,
    StatusCore,
    ProfileEditCore,
    RoomActionsCore,
    RoomSettingsCore,
    InvitingCore,
    DirectoryCore,
    ModerationCore,
    RolesCore,
    DirectMessagesCore,
    QuickSwitcherCore,
    ReadingToolsCore,
    MessageContentCore,
    GifsCore,
    ReaderSettings {
  readonly account: ReadableStore<Account>;
  /** What the closing app waits for; none until it does. */
  readonly closing: ReadableStore<ClosingKind | undefined>;
  /** Has the app wait for this as it closes. It never fails. */
  readonly beforeClosing: (write: () => Promise<void>) => void;
  readonly roomsByName: RoomListReading;
  readonly directMessages: RoomListReading;
  readonly conversations: RoomListReading;
  readonly roomsByActivity: RoomListReading;
  readonly invitations: RoomListReading;
  readonly rail: SessionReading<Rail>;
  /** A space's rooms: the same store at every ask. */
  readonly spaceTree: (spaceId: SpaceId) => SessionReading<KeptSpaceTree>;
  readonly ownProfile: SessionReading<OwnProfile>;
  readonly ownStatus: SessionReading<OwnStatus>;
  /** The latest presence of everybody who is watched. */
  readonly presence: ReadableStore<ReadonlyMap<UserId, PersonPresence>>;
  readonly encryptionNotice: SessionReading<EncryptionNotice>;
  readonly recoveryStatus: SessionReading<RecoveryStatus>;
  readonly recoveryStep: SessionReading<RecoveryStep>;
  readonly inboxUnread: SessionReading<readonly UnreadRoom[]>;
  readonly unreadTotal: SessionReading<number>;
  readonly ignored: SessionReading<readonly UserId[]>;
  readonly friends: SessionReading<readonly Friend[]>;

  /** Follows a timeline's rows, live or opened around an event. */
  readonly followTimeline: (key: TimelineKey, follower: TimelineFollower, aroundEventId?: EventId) => Cancel;
  readonly followTyping: (roomId: RoomId, listener: (people: readonly TypingPerson[]) => void) => Cancel;
  readonly followRoomUnread: (roomId: RoomId, listener: (unread: RoomUnread) => void) => Cancel;
  readonly followVerification: (start: VerificationStart, follower: StageFollower) => Cancel;
  readonly verifyPerson: (userId: UserId, follower: StageFollower) => Cancel;
  readonly followStatusRefusals: (listener: (refusal: StatusRefusal) => void) => Cancel;
  readonly followIncomingRequests: (listener: (request: IncomingRequest) => void) => Cancel;

  /** The item ids of the made-up messages in the settings' preview. No real row has them. */
  readonly accessibilityPreviewIds: { readonly beans: ItemId; readonly link: ItemId };
}
