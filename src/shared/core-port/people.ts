import type { RoomId, UserId } from "./identifiers.ts";

/** How a person, room or space is drawn: its picture, or else its initials on a colour. */
export interface Face {
  /** The place in the palette of eight, 0 to 7. */
  readonly avatarIndex: number;
  readonly initials: string;
  /** The picture's Matrix content address. */
  readonly avatarUrl?: string;
}

export interface PersonFace extends Face {
  readonly userId: UserId;
  readonly displayName: string;
}

/** Whether the reader has verified a person's identity; "Changed" when it is another one since. */
export type Verification = "NotVerified" | "Verified" | "Changed";

export interface PersonCard extends PersonFace {
  readonly verification: Verification;
  readonly isReader: boolean;
}

export interface TypingPerson {
  readonly userId: UserId;
  readonly name: string;
}

/** A person's own words about what they do. Either text may be empty. */
export interface CustomStatus {
  readonly emoji: string;
  readonly text: string;
}

/** The most UTF-8 bytes that each trimmed text of a custom status may have. */
export interface CustomStatusLimits {
  readonly textBytes: number;
  readonly emojiBytes: number;
}

export type PresenceState = "Online" | "Idle" | "Offline" | "Unknown";

export interface PersonPresence {
  readonly userId: UserId;
  readonly state: PresenceState;
  readonly customStatus?: CustomStatus;
}

/** For whom the core follows people's presence: the open member list, or the profiles shown. */
export type PresenceScope = "MemberList" | "Profile";

/** The status that the reader picks. */
export type StatusChoice = "Online" | "Idle" | "DoNotDisturb" | "Invisible";

/** What stands under the reader's name in the user panel. */
export type PanelLine =
  | { readonly kind: "Custom"; readonly custom: CustomStatus }
  | { readonly kind: "Status"; readonly status: StatusChoice }
  | { readonly kind: "UserId" };

export interface OwnStatus {
  /** False when the homeserver keeps no presence. */
  readonly supported: boolean;
  readonly choice: StatusChoice;
  /** The status in force, which idling can make another than the one picked. */
  readonly effective: StatusChoice;
  /** The status whose dot the reader's own face carries; absent for no dot. */
  readonly panelDot?: StatusChoice;
  readonly panelLine: PanelLine;
  readonly canSetCustomStatus: boolean;
  readonly customStatus?: CustomStatus;
  /** When the custom status clears by itself. */
  readonly clearsAtMs?: number;
}

/** What the homeserver would not take of the reader's status, and why. */
export interface StatusRefusal {
  /** Whether a status was picked, or a custom one set or cleared. */
  readonly change: "Pick" | "Set" | "Clear";
  readonly reason: string;
}

export interface OwnProfile extends Face {
  readonly displayName: string;
}

/** What the reader may change of their own profile. */
export interface ProfileRights {
  readonly canChangeName: boolean;
  readonly canChangeAvatar: boolean;
  readonly canSetCustomStatus: boolean;
}

/** The name that a room shows for the reader. */
export interface ReaderName {
  readonly name: string;
  /** The room holds a nickname of the reader's own. */
  readonly differsFromGlobal: boolean;
}

/** The reader's profile in the rooms of one space. */
export interface SpaceProfile {
  readonly name: string;
  readonly nameDiffersFromGlobal: boolean;
  readonly avatarUrl?: string;
  readonly avatarDiffersFromGlobal: boolean;
}

/** A picture that the reader chose, on its way to the core. */
export interface NewPicture {
  readonly bytes: Uint8Array;
  readonly mimeType: string;
}

/** The picture part of a written space profile; "Global" goes back to the global picture. */
export type SpacePicture = ({ readonly kind: "Set" } & NewPicture) | { readonly kind: "Global" | "Keep" };

export type Role = "Admin" | "Moderator" | "Member";

/** The role that a person holds or an action needs. A custom power level has no role, and its number where known. */
export interface RoleLevel {
  readonly role?: Role;
  readonly level?: number;
}

export interface RoleChoice {
  readonly role: Role;
  /** Giving it takes the person below the role that they hold. */
  readonly lowers: boolean;
}

export interface MemberFace extends PersonFace {
  readonly verification: Verification;
  /** The member made the room. */
  readonly isCrowned: boolean;
  readonly isReader: boolean;
}

export interface MemberGroups {
  readonly isDirect: boolean;
  readonly groups: readonly { readonly role: Role; readonly members: readonly MemberFace[] }[];
}

export interface Friend {
  readonly person: PersonFace;
  /** The direct conversation with them. */
  readonly roomId: RoomId;
}

/** A room or space that the reader shares with a person. */
export interface SharedRoom extends Face {
  readonly roomId: RoomId;
  readonly name: string;
  readonly isSpace: boolean;
}

/** What the reader may do to a person in a room. */
export interface PersonRights {
  readonly canKick: boolean;
  readonly canBan: boolean;
  /** The reader stands above the person. */
  readonly outranks: boolean;
  /** The reader moderates the room. */
  readonly moderates: boolean;
}

/** What members of a room may be allowed to do. */
export type RoomAction =
  | "ManageChannel"
  | "ManagePermissions"
  | "CreateInvite"
  | "KickMembers"
  | "BanMembers"
  | "SendMessages"
  | "AddReactions"
  | "MentionRoom"
  | "ManageMessages"
  | "PinMessages"
  | "CreatePolls";

/** A person's role in a room, the roles that the reader may give them, and what they may do there. */
export interface PersonPermissions {
  readonly role: RoleLevel;
  /** The lowest role first. */
  readonly choices: readonly RoleChoice[];
  readonly allowed: readonly RoomAction[];
}

/** An invited or banned person, with who did it. */
export interface ModeratedPerson {
  readonly person: PersonFace;
  readonly by?: PersonFace;
  /** When they were invited. */
  readonly atMs?: number;
  /** Why they were banned. */
  readonly reason?: string;
}

/** How a member came to a room. */
export interface MemberAccount {
  readonly joinedAtMs?: number;
  readonly invitedBy?: PersonFace;
}
