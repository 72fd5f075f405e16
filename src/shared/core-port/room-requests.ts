import type { RoomId, SpaceId, UserId } from "./identifiers.ts";
import type {
  MemberAccount,
  ModeratedPerson,
  NewPicture,
  PersonCard,
  PersonFace,
  PersonPermissions,
  PersonRights,
  ProfileRights,
  ReaderName,
  Role,
  RoomAction,
  SharedRoom,
  SpacePicture,
  SpaceProfile,
} from "./people.ts";
import type {
  AddFailure,
  ChannelAccess,
  DirectoryPage,
  InviteCandidate,
  InviteLink,
  JoinedRoom,
  LinkedRoom,
  NewGroup,
  PermissionRow,
  RoomPreview,
  RoomPrivacy,
  RoomRights,
  RoomSettings,
  RoomSettingsChange,
} from "./rooms.ts";
import type { Routes } from "./route.ts";

export interface PeopleRequests {
  /** The person as the room shows them, if one is given. */
  personCard(userId: UserId, roomId?: RoomId): PersonCard;
  sharedRoomCount(userId: UserId): number;
  sharedRooms(userId: UserId): readonly SharedRoom[];
  /** Finds or makes the direct conversation with the person. */
  openDirectMessage(userId: UserId): RoomId;
  /** Answers the conversation that the text went to. */
  sendToPerson(userId: UserId, text: string): RoomId;
  personLink(userId: UserId): string;
  ignore(userId: UserId): void;
  unignore(userId: UserId): void;
}

export const PEOPLE = {
  personCard: "session",
  sharedRoomCount: "session",
  sharedRooms: "session",
  openDirectMessage: "session",
  sendToPerson: "session",
  personLink: "session",
  ignore: "session, nothing",
  unignore: "session, nothing",
} as const satisfies Routes<PeopleRequests>;

/** The reader's own profile: everywhere, in one room, and in the rooms of a space. */
export interface ProfileEditRequests {
  profileRights(): ProfileRights;
  setDisplayName(name: string): void;
  setAvatar(bytes: Uint8Array, mimeType: string): void;
  removeAvatar(): void;
  readerName(roomId: RoomId): ReaderName;
  /** An absent name goes back to the global one. */
  setRoomNickname(roomId: RoomId, name?: string): void;
  spaceProfile(spaceId: SpaceId): SpaceProfile;
  /** An absent name goes back to the global one. Answers the rooms that did not take the profile. */
  setSpaceProfile(spaceId: SpaceId, name: string | undefined, picture: SpacePicture): readonly RoomId[];
}

export const PROFILE_EDIT = {
  profileRights: "session",
  setDisplayName: "session, nothing",
  setAvatar: "session, nothing",
  removeAvatar: "session, nothing",
  readerName: "session",
  setRoomNickname: "session, nothing",
  spaceProfile: "session",
  setSpaceProfile: "session",
} as const satisfies Routes<ProfileEditRequests>;

/** Making, finding, joining and leaving rooms and spaces. */
export interface RoomActionsRequests {
  createRoom(name: string, topic: string): RoomId;
  createSpace(name: string, topic: string): SpaceId;
  createChannel(spaceId: SpaceId, name: string, access: ChannelAccess, categoryId?: SpaceId): RoomId;
  createCategory(spaceId: SpaceId, name: string): SpaceId;
  /** Fails with kind "InvalidAddress" when the text is no room's address. */
  checkRoomAddress(text: string): void;
  previewRoom(address: string): RoomPreview;
  joinRoom(address: string): JoinedRoom;
  /** Where a link in a message leads; nothing for a page of the web. */
  linkedRoom(address: string): LinkedRoom | undefined;
  joinSpaceRoom(roomId: RoomId, via: readonly string[]): void;
  /** Joins the room in which one of the reader's goes on, as that one says itself; gives its id. */
  joinNewRoom(roomId: RoomId): RoomId;
  acceptInvitation(roomId: RoomId): void;
  declineInvitation(roomId: RoomId): void;
  leaveRoom(roomId: RoomId): void;
  leaveSpace(spaceId: SpaceId): void;
  roomCapabilities(roomId: RoomId): RoomRights;
  roomLink(roomId: RoomId): string;
}

export const ROOM_ACTIONS = {
  createRoom: "session",
  createSpace: "session",
  createChannel: "session",
  createCategory: "session",
  checkRoomAddress: "session, at once",
  previewRoom: "session",
  joinRoom: "session",
  linkedRoom: "session",
  joinSpaceRoom: "session, nothing",
  joinNewRoom: "session",
  acceptInvitation: "session, nothing",
  declineInvitation: "session, nothing",
  leaveRoom: "session, nothing",
  leaveSpace: "session, nothing",
  roomCapabilities: "session",
  roomLink: "session",
} as const satisfies Routes<RoomActionsRequests>;

export interface RoomSettingsRequests {
  roomSettings(roomId: RoomId): RoomSettings;
  updateRoomSettings(roomId: RoomId, change: RoomSettingsChange): void;
  /** From one place of its space to another; a place is the space itself or a category. */
  moveChannel(channelId: RoomId, fromId: SpaceId, toId: SpaceId): void;
}

export const ROOM_SETTINGS = {
  roomSettings: "session",
  updateRoomSettings: "session, nothing",
  moveChannel: "session, nothing",
} as const satisfies Routes<RoomSettingsRequests>;

export interface InvitingRequests {
  inviteCandidates(roomId: RoomId): readonly InviteCandidate[];
  /** Of the people in the reader's rooms. With a room only those who can be invited to it. */
  knownPeople(term: string, roomId?: RoomId): readonly PersonFace[];
  /** Of the people in the reader's rooms and those whom only the homeserver knows, as `knownPeople` gives them. */
  searchPeople(term: string, roomId?: RoomId): readonly PersonFace[];
  /** The reader's spaces to which they may invite a person who is not there. */
  spacesToInviteTo(userId: UserId): readonly SpaceId[];
  invite(roomId: RoomId, userId: UserId): void;
  /** The link by which somebody from outside comes to the room. */
  inviteLink(roomId: RoomId): InviteLink;
  /** Sends that link into a group conversation. */
  sendRoomLink(groupId: RoomId, roomId: RoomId): void;
  /** The channel where people arrive in a space, if it has one. */
  landingChannel(spaceId: SpaceId): RoomId | undefined;
}

export const INVITING = {
  inviteCandidates: "session",
  knownPeople: "session",
  searchPeople: "session",
  spacesToInviteTo: "session",
  invite: "session, nothing",
  inviteLink: "session",
  sendRoomLink: "session, nothing",
  landingChannel: "session",
} as const satisfies Routes<InvitingRequests>;

/** The public directory of rooms. */
export interface DirectoryRequests {
  searchDirectory(term?: string, since?: string): DirectoryPage;
}

export const DIRECTORY = { searchDirectory: "session" } as const satisfies Routes<DirectoryRequests>;

export interface ModerationRequests {
  personRights(roomId: RoomId, userId: UserId): PersonRights;
  kick(roomId: RoomId, userId: UserId, reason?: string): void;
  ban(roomId: RoomId, userId: UserId, reason?: string): void;
  unban(roomId: RoomId, userId: UserId, reason?: string): void;
  revokeInvitation(roomId: RoomId, userId: UserId, reason?: string): void;
  invitedMembers(roomId: RoomId): readonly ModeratedPerson[];
  bannedMembers(roomId: RoomId): readonly ModeratedPerson[];
  memberAccount(roomId: RoomId, userId: UserId): MemberAccount;
  mayDeleteChannel(roomId: RoomId): boolean;
  /** A failure's message is "DeleteChannelFailed: ", the step that failed, ": " and the reason. */
  deleteChannel(roomId: RoomId): void;
}

export const MODERATION = {
  personRights: "session",
  kick: "session, nothing",
  ban: "session, nothing",
  unban: "session, nothing",
  revokeInvitation: "session, nothing",
  invitedMembers: "session",
  bannedMembers: "session",
  memberAccount: "session",
  mayDeleteChannel: "session",
  deleteChannel: "session, nothing",
} as const satisfies Routes<ModerationRequests>;

export interface RolesRequests {
  roomPermissions(roomId: RoomId): readonly PermissionRow[];
  personPermissions(roomId: RoomId, userId: UserId): PersonPermissions;
  setActionRole(roomId: RoomId, action: RoomAction, role: Role): void;
  setPersonRole(roomId: RoomId, userId: UserId, role: Role): void;
  /** Nothing for a room whose privacy can't be told in these terms. */
  roomPrivacy(roomId: RoomId): RoomPrivacy | undefined;
  setRoomPrivate(roomId: RoomId, isPrivate: boolean): void;
}

export const ROLES = {
  roomPermissions: "session",
  personPermissions: "session",
  setActionRole: "session, nothing",
  setPersonRole: "session, nothing",
  roomPrivacy: "session",
  setRoomPrivate: "session, nothing",
} as const satisfies Routes<RolesRequests>;

export interface DirectMessagesRequests {
  /** Takes the conversation off the reader's list. */
  closeDirectMessage(roomId: RoomId): void;
  /** Whether there is anybody to send problem reports to. */
  takesReports(): boolean;
  /** Finds or makes the conversation that takes problem reports. */
  openReportConversation(): RoomId;
  /** Whom to add to the conversation, or to a new one. */
  peopleToAdd(roomId?: RoomId): readonly InviteCandidate[];
  createGroup(userIds: readonly UserId[], name: string, picture?: NewPicture): NewGroup;
  addToGroup(roomId: RoomId, userIds: readonly UserId[]): readonly AddFailure[];
  setRoomPinned(roomId: RoomId, pinned: boolean): void;
}

export const DIRECT_MESSAGES = {
  closeDirectMessage: "session, nothing",
  takesReports: "session",
  openReportConversation: "session",
  peopleToAdd: "session",
  createGroup: "session",
  addToGroup: "session",
  setRoomPinned: "session, nothing",
} as const satisfies Routes<DirectMessagesRequests>;
