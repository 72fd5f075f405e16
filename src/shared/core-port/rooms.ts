import type { TimelineKey } from "../timeline-key.ts";
import type { EventId, RoomId, SpaceId, UserId } from "./identifiers.ts";
import type { MessageLine } from "./messages.ts";
import type { Face, NewPicture, PersonFace, Role, RoleLevel, RoomAction } from "./people.ts";

/** A joined room, conversation or space, or an invitation to one, as every list of rooms holds it. */
export interface RoomSummary extends Face {
  readonly roomId: RoomId;
  readonly displayName: string;
  /** Empty when the room has none. */
  readonly topic: string;
  /** A direct conversation, with one person or a group. */
  readonly isDm: boolean;
  readonly isGroupDm: boolean;
  /** The room is bridged from another network. */
  readonly isBridged: boolean;
  /** Only invited people can join. */
  readonly isPrivate: boolean;
  readonly isSpace: boolean;
  readonly isMuted: boolean;
  readonly isUnread: boolean;
  /** The reader pinned it in their lists. */
  readonly isPinned: boolean;
  /** The reader may not write there. */
  readonly isReadOnly?: true;
  readonly memberCount: number;
  readonly unreadMessages: number;
  readonly unreadMentions: number;
  /** The members whose faces make up the picture of a group conversation. */
  readonly faces: readonly PersonFace[];
  readonly groupMemberIds: readonly UserId[];
  /** The other person of a conversation of two. */
  readonly partnerId?: UserId;
  /** The name of the person who invited the reader. */
  readonly inviter?: string;
  readonly inviterId?: UserId;
}

export interface SpaceSummary extends Face {
  readonly spaceId: SpaceId;
  readonly displayName: string;
  readonly hasUnread: boolean;
  readonly unreadMentions: number;
}

/** A room of a space that the reader may join. */
export interface JoinableRoom {
  readonly roomId: RoomId;
  readonly displayName: string;
  /** The servers to join through. */
  readonly via: readonly string[];
}

/** A space within a space, which groups channels. */
export interface SpaceCategory {
  readonly spaceId: SpaceId;
  readonly displayName: string;
  readonly rooms: readonly RoomSummary[];
  readonly joinable: readonly JoinableRoom[];
}

export interface SpaceTree {
  readonly space: SpaceSummary;
  /** The joined rooms that stand in the space itself. */
  readonly rooms: readonly RoomSummary[];
  readonly joinable: readonly JoinableRoom[];
  readonly categories: readonly SpaceCategory[];
  /** The rooms whose settings the reader may open. */
  readonly editable: readonly RoomId[];
}

export interface UnreadRoom {
  readonly room: RoomSummary;
  readonly latest?: MessageLine;
}

/** The column of places at the window's edge. */
export interface Rail {
  readonly spaces: readonly SpaceSummary[];
  /** The direct conversations with unread messages. */
  readonly directMessages: readonly UnreadRoom[];
  /** The rooms that lie in no space. */
  readonly rooms: { readonly roomCount: number; readonly hasUnread: boolean; readonly unreadMentions: number };
}

/** Where the reader is: at their conversations, at the rooms in no space, or in a space. */
export type Place = { readonly kind: "Home" | "Rooms" } | { readonly kind: "Space"; readonly spaceId: SpaceId };

/** The place shown last and, for each place, the room last open there. */
export interface RememberedPlaces {
  readonly shown: Place;
  readonly spaceRooms: Readonly<Record<SpaceId, RoomId>>;
  readonly homeRoomId?: RoomId;
  readonly roomsRoomId?: RoomId;
}

/** The space, and the category in it, that lists a room. */
export interface RoomPlace {
  readonly spaceId: SpaceId;
  readonly spaceName: string;
  readonly categoryName?: string;
}

/** Where the lists show a room. */
export interface RoomListing {
  readonly isDirect: boolean;
  readonly place?: RoomPlace;
  /** The room in which it goes on, once the reader is in that. Not for whoever came back to the old one. */
  readonly goesOnIn?: RoomId;
}

/** The link to a room for somebody from outside. */
export interface InviteLink {
  readonly address: string;
  /** Whoever has it can join. Else they must be invited too. */
  readonly isOpen: boolean;
}

/** Who has put the reader out of a room or space. */
export interface Removal {
  readonly by: string;
  /** None of a room that goes by its people. */
  readonly roomName?: string;
}

export interface DirectoryRoom extends Face {
  readonly roomId: RoomId;
  readonly name?: string;
  readonly alias?: string;
  readonly topic?: string;
  readonly isSpace: boolean;
  readonly isJoined: boolean;
  readonly joinedCount: number;
}

export interface DirectoryPage {
  readonly rooms: readonly DirectoryRoom[];
  /** Where the next page begins; absent on the last one. */
  readonly next?: string;
}

/** A room as someone sees it who may join it. */
export interface RoomPreview extends Face {
  readonly roomId: RoomId;
  readonly displayName: string;
  readonly topic: string;
  /** Left out where the homeserver doesn't say. */
  readonly memberCount?: number;
  readonly isSpace: boolean;
}

export interface JoinedRoom {
  readonly roomId: RoomId;
  readonly isSpace: boolean;
}

/** A room that a link in a message leads to. */
export interface LinkedRoom {
  /** None where the reader isn't in it. */
  readonly joined?: JoinedRoom;
  /** The message in it that the link leads to, with its thread as far as that is known. */
  readonly message?: TimelineKey & { readonly eventId: EventId };
}

/** Who can see a new channel: invited people only, or every member of its space. */
export type ChannelAccess = "Invited" | "SpaceMembers";

/** What the reader may do in a room or space. */
export interface RoomRights {
  readonly canRename: boolean;
  readonly canChangeTopic: boolean;
  readonly canChangePicture: boolean;
  readonly canInvite: boolean;
  readonly canKick: boolean;
  readonly canUnban: boolean;
  readonly canPin: boolean;
  readonly canAddChildren: boolean;
  readonly mayEditSettings: boolean;
  /** The reader moderates the room. */
  readonly moderates: boolean;
}

export interface RoomSettings extends Face {
  /** The name that the lists show, also for a room without a name of its own. */
  readonly displayName: string;
  readonly name: string;
  readonly topic: string;
  readonly isSpace: boolean;
}

export type RoomPicture = ({ readonly kind: "Set" } & NewPicture) | { readonly kind: "Keep" | "Remove" };

/** What a save changes of a room's settings. An absent text stays as it is. */
export interface RoomSettingsChange {
  readonly name?: string;
  readonly topic?: string;
  readonly picture: RoomPicture;
}

/** Which role an action needs in a room, and the roles that the reader may set for it. */
export interface PermissionRow {
  readonly action: RoomAction;
  readonly needed: RoleLevel;
  readonly choices: readonly { readonly role: Role }[];
}

export interface RoomPrivacy {
  readonly isPrivate: boolean;
  /** To whom the room is open while it is not private. */
  readonly openTo: "Anyone" | "SpaceMembers";
  /** The homeserver's directory is known to list it. */
  readonly isListed: boolean;
  readonly canChange: boolean;
}

/** Somebody to invite: a person, or a group conversation that is sent the room's link. */
export type InviteCandidate = Face & { readonly displayName: string } & (
    | { readonly kind: "Person"; readonly userId: UserId }
    | { readonly kind: "GroupDirectMessage"; readonly roomId: RoomId }
  );

/** A person who could not be added to a group conversation. */
export interface AddFailure {
  readonly userId: UserId;
  readonly message: string;
}

/** A group conversation that was made, with those who could not be invited to it. */
export interface NewGroup {
  readonly roomId: RoomId;
  readonly refused: readonly AddFailure[];
}

export type SwitchScope = "Everything" | "People" | "TextChannels" | "Spaces";

/** A place or person that the quick switcher offers. */
export type SwitchEntry =
  | { readonly kind: "Room"; readonly room: RoomSummary; readonly place?: RoomPlace }
  /** Whoever chooses a stranger begins a conversation, to which these are invited. */
  | { readonly kind: "Person"; readonly person: PersonFace; readonly isStranger?: boolean }
  | { readonly kind: "Space"; readonly space: SpaceSummary };

export interface SwitchResults {
  /** What the typed text asks for by the mark that it begins with. */
  readonly scope: SwitchScope;
  /** The typed text after that mark. */
  readonly term: string;
  readonly entries: readonly SwitchEntry[];
}

/** How a room notifies; a room without a mode follows the default. */
export type RoomMode = "AllMessages" | "MentionsOnly" | "Muted";

/** Where the unread messages of a room begin. */
export interface UnreadStart {
  readonly eventId: EventId;
  readonly timestampMs: number;
  readonly count: number;
}

/** What waits for its reader in a room; without a start they have read it all, here or on another device. */
export interface RoomUnread {
  readonly start?: UnreadStart;
}
