import type { Alert, CoreVersion } from "../shared/core-host-messages.ts";
import type { ResumeWay, SignInWay, SyncState } from "../shared/core-port/account.ts";
import type {
  CompletionList,
  CompletionRow,
  ComposerFile,
  FilesOutcome,
  ReplyTarget,
  SendOutcome,
} from "../shared/core-port/composing.ts";
import type {
  EncryptionNotice,
  IncomingRequest,
  RecoveryStatus,
  RecoveryStep,
  ResetConfirmation,
  VerificationStage,
} from "../shared/core-port/encryption.ts";
import type { EventId, FlowId, ItemId, RoomId, SpaceId, UserId } from "../shared/core-port/identifiers.ts";
import type { ListedRoom } from "../shared/core-port/listed-room.ts";
import type { MessageItem } from "../shared/core-port/messages.ts";
import type {
  Friend,
  MemberGroups,
  OwnProfile,
  OwnStatus,
  PersonPresence,
  StatusRefusal,
  TypingPerson,
} from "../shared/core-port/people.ts";
import type { FileNews, PinnedList, RoomFilePage, RoomPins, ThreadEntry } from "../shared/core-port/reading.ts";
import type { REQUESTS, RequestAnswer, RequestArgs, RequestName } from "../shared/core-port/requests.ts";
import type { Rail, RoomUnread, SpaceTree, UnreadRoom } from "../shared/core-port/rooms.ts";
import type { Receiver } from "../shared/core-port/route.ts";
import type { SettingName, SettingValue } from "../shared/core-port/settings.ts";
import type { RoomListStream } from "../shared/core-port/streams.ts";
import type { Batch } from "../shared/list-diff.ts";

/**
 * The Matrix core as the core host uses it: the module, and the objects that it opens.
 *
 * An operation that gives a promise fails by rejecting, every other one by throwing, with a `CoreError`. A follow operation
 * calls back once per value, the first perhaps before it has returned, and never once its follower is closed. Every object
 * ends with its `close`; but a composer ends with its timeline, and a browser login with `finish` or `cancel`.
 *
 * The operations that the core host only hands on are not written here: they derive from the table of the core port.
 */
export interface CoreModule {
  /** Whether it keeps secrets in files, as only a test run may. */
  testSecrets(): boolean;
  /** `secretService` is the name under which the system's secret service keeps the core's secrets. */
  open(root: string, logFolder: string, secretService: string): Promise<CoreApp>;
  version(): CoreVersion;
  /** Deletes the log files of the prefix that are too old or too many. */
  pruneLogs(folder: string, prefix: string): Promise<void>;
}

export interface Follower {
  close(): void;
}

/** Whether a route names the receiver, with or without what it answers. */
type HandedTo<To extends Receiver, Name extends RequestName> = (typeof REQUESTS)[Name] extends To | `${To}, ${string}`
  ? Name
  : never;

type Outcome<Name extends RequestName> = (typeof REQUESTS)[Name] extends `${string}, at once`
  ? RequestAnswer<Name>
  : Promise<RequestAnswer<Name>>;

type WithoutKey<Args extends readonly unknown[]> = Args extends [unknown, ...infer Rest] ? Rest : never;

/** The operations of the app or session that answer the request of the same name. */
type Answering<To extends "app" | "session"> = {
  [Name in RequestName as HandedTo<To, Name>]: (...args: RequestArgs<Name>) => Outcome<Name>;
};

/** The operations of a timeline or composer that answer the request of the same name; it is not told its own key. */
type AnsweringWithin<To extends "timeline" | "composer"> = {
  [Name in RequestName as HandedTo<To, Name>]: (...args: WithoutKey<RequestArgs<Name>>) => Outcome<Name>;
};

export interface CoreApp extends Answering<"app"> {
  /**
   * The stored session, or nothing. Kind "SessionLost" when it is there but never of use again; any other kind when it
   * could not be opened this time. Once `isShown` completes, the session begins to sync and opens its encryption: both
   * take much of the processor, which the first window needs until then.
   */
  restore(isShown?: Promise<void>): Promise<CoreSession | undefined>;
  /** `onStep` hears what it waits for, where that is not the homeserver alone. */
  signInWay(homeserver: string, onStep?: (step: "KeyStore" | "AskingServer") => void): Promise<SignInWay>;
  loginWithPassword(homeserver: string, user: string, password: string): Promise<CoreSession>;
  /** Resumes the session that waits for a new sign-in. Kind "SessionLost" when it is gone. */
  resumeWithPassword(password: string): Promise<CoreSession>;
  startLogin(homeserver: string): Promise<BrowserLogin>;
  /** Resumes the session that waits for a new sign-in in the browser. Kind "SessionLost" when it is gone. */
  startOAuthResume(): Promise<BrowserLogin>;
  /** Signs the session out on the server and here; gives whether the server confirmed it. */
  signOut(session: CoreSession): Promise<boolean>;
  setting<Name extends SettingName>(name: Name): Promise<SettingValue<Name>>;
  /** Makes every network call under way fail at once, but for the key backup's. */
  endCalls(): void;
  close(): Promise<void>;
}

export interface BrowserLogin {
  /** The page to open in the system's browser. */
  authorisationUrl(): string;
  /** The session, once the reader has signed in there. Kind "LoginCancelled" after `cancel`. */
  finish(): Promise<CoreSession>;
  cancel(): Promise<void>;
}

/** Why a session can't go on as it is. */
export type SessionState =
  /** The homeserver wants the reader to sign in again. */
  | { readonly kind: "SoftLoggedOut" }
  /** The device's keys are gone or damaged: once the reader has signed in again, the session goes on as a new device. */
  | { readonly kind: "KeysLost" }
  /** What the core keeps of the homeserver's is damaged. It begins that anew when the session is restored. */
  | { readonly kind: "StoreDamaged" }
  /** The homeserver ended it. The reason is "SignedOut" when the reader signed this session out. */
  | { readonly kind: "Ended"; readonly reason: string };

export interface CoreSession extends Answering<"session"> {
  userId(): UserId;
  /** As the reader named it when they signed in. */
  homeserver(): string;
  followState(onState: (state: SessionState) => void): Follower;
  followSync(onSync: (sync: SyncState) => void): Follower;
  /** Hears until when the homeserver makes something wait that the reader did. */
  followWaits(onWait: (untilMs: number) => void): Follower;
  /** Joins the channels that come to the reader's spaces, until the follower is closed. */
  keepChannelsJoined(): Follower;
  followAlerts(onAlert: (alert: Alert) => void): Promise<Follower>;
  /** How to sign in again after a soft log-out. */
  resumeWay(): ResumeWay;
  closeWaitsForBackup(): Promise<boolean>;
  /** Lets what the reader said last, such as a message or a status, reach the homeserver, if that takes a few seconds at most. */
  handOver(): Promise<void>;
  /** What stands in for the page at this start, once; nothing after a run that ended otherwise than by its close. */
  takeStandIn(): Promise<string | undefined>;
  /** Closes the session here; it stays signed in on the server and is restored at the next start. */
  close(): Promise<void>;

  /** Queues a reply to the alert's message and marks the room read after it. */
  replyToAlert(roomId: RoomId, eventId: EventId, markdown: string): Promise<void>;
  /** Gives whether read markers were sent. */
  markAlertRead(roomId: RoomId): Promise<boolean>;

  followRoomList(list: RoomListStream, onChanges: (changes: Batch<ListedRoom>) => void): Follower;
  followRail(onRail: (rail: Rail) => void): Follower;
  followSpace(spaceId: SpaceId, onTree: (tree: SpaceTree) => void): Follower;
  followOwnProfile(onProfile: (profile: OwnProfile) => void): Follower;
  followOwnStatus(onStatus: (status: OwnStatus) => void): Follower;
  followStatusRefusals(onRefusal: (refusal: StatusRefusal) => void): Follower;
  followPresence(onPresence: (presence: PersonPresence) => void): Follower;
  followTyping(roomId: RoomId, onTyping: (people: readonly TypingPerson[]) => void): Follower;
  followRoomUnread(roomId: RoomId, onUnread: (unread: RoomUnread) => void): Follower;
  followInboxUnread(onUnread: (rooms: readonly UnreadRoom[]) => void): Follower;
  followUnreadTotal(onTotal: (total: number) => void): Follower;
  followMembers(roomId: RoomId, onMembers: (members: MemberGroups) => void): Follower;
  followIgnored(onIgnored: (userIds: readonly UserId[]) => void): Follower;
  followFriends(onFriends: (friends: readonly Friend[]) => void): Follower;
  followPins(roomId: RoomId, onPins: (pins: RoomPins) => void): Follower;
  followPinned(roomId: RoomId, onPinned: (pinned: PinnedList) => void): Follower;
  followNewFiles(roomId: RoomId, onNews: (news: FileNews) => void): Follower;
  followDeletions(onDeletions: (eventIds: readonly EventId[]) => void): Follower;
  followNotice(onNotice: (notice: EncryptionNotice) => void): Follower;
  followRecovery(onStatus: (status: RecoveryStatus) => void): Follower;
  followRecoveryStep(onStep: (step: RecoveryStep) => void): Follower;
  followIncoming(onRequest: (request: IncomingRequest) => void): Follower;

  openTimeline(roomId: RoomId, aroundEventId?: EventId): Promise<CoreTimeline>;
  openThread(roomId: RoomId, rootEventId: EventId): Promise<CoreTimeline>;
  openThreadList(roomId: RoomId): Promise<CoreThreadList>;
  openRoomFiles(roomId: RoomId): CoreRoomFiles;

  /** Verifies this device. Each way to start a verification fails with kind "Busy" while one runs. */
  requestVerification(): Promise<CoreVerification>;
  acceptRequest(flowId: FlowId): Promise<CoreVerification>;
  verifyPerson(userId: UserId): Promise<CoreVerification>;
  resetIdentity(): Promise<CoreIdentityReset>;
}

/** An open timeline of a room or thread. */
export interface CoreTimeline extends AnsweringWithin<"timeline"> {
  followRows(onChanges: (changes: Batch<MessageItem>) => void): Follower;
  startPoll(question: string, answers: readonly string[], allowsMultiple: boolean, durationMs: number): Promise<void>;
  /** Writes a row's file to the path. */
  saveFile(itemId: ItemId, path: string): Promise<void>;
  composer(): CoreComposer;
  /** Sends the read receipt that was held back and moves the room's read marker; gives whether the marker moved. */
  leave(): Promise<boolean>;
  close(): Promise<void>;
}

/** The message box of an open timeline. */
export interface CoreComposer extends AnsweringWithin<"composer"> {
  send(markdown: string, reply?: ReplyTarget): Promise<SendOutcome>;
  sendFiles(files: readonly ComposerFile[], caption: string, reply?: ReplyTarget): Promise<FilesOutcome>;
  retry(itemId: ItemId): Promise<void>;
  /** Removes a message that was not sent. */
  cancel(itemId: ItemId): Promise<void>;
  /** Fails with kind "EditedSince" where the message has another text than `from` by now. */
  edit(itemId: ItemId, markdown: string, from?: string): Promise<void>;
  typing(on: boolean): Promise<void>;
  complete(list: CompletionList, query: string, spaceId?: SpaceId): Promise<readonly CompletionRow[]>;
}

export interface CoreThreadList {
  followThreads(onThreads: (threads: readonly ThreadEntry[]) => void): Follower;
  /** Gives whether the last page is loaded. */
  loadMore(): Promise<boolean>;
  close(): void;
}

export interface CoreRoomFiles {
  loadMore(): Promise<RoomFilePage>;
  picture(eventId: EventId, width: number, height: number): Promise<Uint8Array>;
  /** Writes the file to the path. */
  save(eventId: EventId, path: string): Promise<void>;
  close(): void;
}

export interface CoreVerification {
  /** Closing the follower ends the core's hold of the verification; cancel it before. */
  followStages(onStage: (stage: VerificationStage) => void): Follower;
  /** The compared emoji match. */
  confirm(): Promise<void>;
  decline(): Promise<void>;
  cancel(): Promise<void>;
  close(): void;
}

export interface CoreIdentityReset {
  confirmation(): ResetConfirmation;
  /** Gives the new recovery key. After kind "WrongPassword" or "NotApproved" it can be tried again. */
  finish(password?: string): Promise<string>;
  cancel(): Promise<void>;
  close(): void;
}
