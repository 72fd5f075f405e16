import type { Batch } from "../list-diff.ts";
import type { TimelineKey } from "../timeline-key.ts";
import type { Account, ClosingKind } from "./account.ts";
import type {
  EncryptionNotice,
  IncomingRequest,
  RecoveryStatus,
  RecoveryStep,
  VerificationStage,
  VerificationStart,
} from "./encryption.ts";
import type { EventId, RoomId, SpaceId, UserId } from "./identifiers.ts";
import type { ListedRoom } from "./listed-room.ts";
import type { MessageItem } from "./messages.ts";
import type {
  Friend,
  MemberGroups,
  OwnProfile,
  OwnStatus,
  PersonPresence,
  StatusRefusal,
  TypingPerson,
} from "./people.ts";
import type { FileNews, PinnedList, RoomPins, ThreadEntry } from "./reading.ts";
import type { Rail, RoomUnread, SpaceTree, UnreadRoom } from "./rooms.ts";

/** Everything that the page can follow: each stream's arguments and what one item of it is. */
interface Streams {
  /** The current account at once, then each change. */
  account(): Account;
  /** Told while the app closes and has to wait. */
  closing(): ClosingKind;
  /** The rooms that lie in no space, by name. */
  roomsByName(): Batch<ListedRoom>;
  directMessages(): Batch<ListedRoom>;
  /** The direct messages and the rooms that lie in no space, as one list. */
  conversations(): Batch<ListedRoom>;
  /** The rooms that lie in no space, by their latest message. */
  roomsByActivity(): Batch<ListedRoom>;
  invitations(): Batch<ListedRoom>;
  rail(): Rail;
  spaceTree(spaceId: SpaceId): SpaceTree;
  ownProfile(): OwnProfile;
  ownStatus(): OwnStatus;
  /** Each refusal once, also one that came while nobody followed. */
  statusRefusals(): StatusRefusal;
  /** One watched person's presence at a time. */
  presence(): PersonPresence;
  /** A room's timeline, from its end or around an event; or a thread of the room whose timeline is followed. */
  timeline(key: TimelineKey, aroundEventId?: EventId): Batch<MessageItem>;
  typing(roomId: RoomId): readonly TypingPerson[];
  roomUnread(roomId: RoomId): RoomUnread;
  inboxUnread(): Batch<UnreadRoom>;
  /** The number of unread messages. */
  unreadTotal(): number;
  members(roomId: RoomId): MemberGroups;
  ignored(): readonly UserId[];
  friends(): readonly Friend[];
  roomPins(roomId: RoomId): RoomPins;
  pinned(roomId: RoomId): PinnedList;
  /** What has happened to the room's files since it is followed. */
  newFiles(roomId: RoomId): FileNews;
  /** Messages of any room that were deleted just now. */
  deletions(): readonly EventId[];
  threadList(roomId: RoomId): readonly ThreadEntry[];
  encryptionNotice(): EncryptionNotice;
  recoveryStatus(): RecoveryStatus;
  recoveryStep(): RecoveryStep;
  incomingRequests(): IncomingRequest;
  /** Runs a verification. The stream ends after its last stage; cancelling it cancels the verification. */
  verification(start: VerificationStart): VerificationStage;
}

export type StreamName = keyof Streams;
export type RoomListStream = "roomsByName" | "directMessages" | "conversations" | "roomsByActivity" | "invitations";
export type StreamArgs<Name extends StreamName> = Parameters<Streams[Name]>;
export type StreamItem<Name extends StreamName> = ReturnType<Streams[Name]>;

/** How long a stream lasts: as long as the port, or only while its session is signed in. */
export const STREAMS = {
  account: "port",
  closing: "port",
  roomsByName: "session",
  directMessages: "session",
  conversations: "session",
  roomsByActivity: "session",
  invitations: "session",
  rail: "session",
  spaceTree: "session",
  ownProfile: "session",
  ownStatus: "session",
  statusRefusals: "session",
  presence: "session",
  timeline: "session",
  typing: "session",
  roomUnread: "session",
  inboxUnread: "session",
  unreadTotal: "session",
  members: "session",
  ignored: "session",
  friends: "session",
  roomPins: "session",
  pinned: "session",
  newFiles: "session",
  deletions: "session",
  threadList: "session",
  encryptionNotice: "session",
  recoveryStatus: "session",
  recoveryStep: "session",
  incomingRequests: "session",
  verification: "session",
} as const satisfies Record<StreamName, "port" | "session">;
