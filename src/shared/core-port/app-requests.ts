import type { SignInWay } from "./account.ts";
import type { EmojiEntry, EmojiSection } from "./emoji.ts";
import type { RoomId } from "./identifiers.ts";
import type { Place, RememberedPlaces } from "./rooms.ts";
import type { Routes } from "./route.ts";
import type {
  LookMarks,
  LookSettings,
  LookSheetRequest,
  SettingChange,
  SettingFlag,
  SettingName,
  SettingValue,
} from "./settings.ts";

/** Signing in and out. */
export interface AccountRequests {
  signInWay(homeserver: string): SignInWay;
  /** Answered once the reader has signed in there, or has not. */
  signInWithBrowser(homeserver: string): void;
  signInWithPassword(homeserver: string, user: string, password: string): void;
  cancelSignIn(): void;
  resumeWithPassword(password: string): void;
  resumeWithBrowser(): void;
  signOut(): void;
  /** Whether a sign-out may lose something of the reader's: drafts, messages, or what else the homeserver has yet to hear. */
  hasUnsent(): boolean;
  /** Tries again to open the stored account. Fails when that is still not possible. */
  reopenAccount(): void;
  /** Leads to the sign-in although an account is stored, whose files are set aside by the next one. */
  leaveAccount(): void;
}

export const ACCOUNT = {
  signInWay: "core host",
  signInWithBrowser: "core host",
  signInWithPassword: "core host",
  cancelSignIn: "core host",
  resumeWithPassword: "core host",
  resumeWithBrowser: "core host",
  signOut: "core host",
  hasUnsent: "app",
  reopenAccount: "core host",
  leaveAccount: "core host",
} as const satisfies Routes<AccountRequests>;

/** What the app keeps outside any session. */
export interface AppRequests {
  /** At most `count` reactions for the quick bar. */
  quickReactions(count: number): readonly string[];
  emojiSections(): readonly EmojiSection[];
  searchEmoji(text: string): readonly EmojiEntry[];
  rememberedPlaces(): RememberedPlaces;
  rememberPlace(place: Place): void;
  rememberRoom(place: Place, roomId: RoomId): void;
  forgetHomeRoom(): void;
}

export const APP = {
  quickReactions: "app",
  emojiSections: "app",
  searchEmoji: "app",
  rememberedPlaces: "app",
  rememberPlace: "app, nothing",
  rememberRoom: "app, nothing",
  forgetHomeRoom: "app, nothing",
} as const satisfies Routes<AppRequests>;

/** The reader's settings. A write that fails with kind "Store" holds until the app ends. */
export interface ReaderSettingsRequests {
  setting(name: SettingName): SettingValue;
  setSetting(...change: SettingChange): void;
  settingFlag(flag: SettingFlag): boolean;
  setSettingFlag(flag: SettingFlag, on: boolean): void;
  lookMarks(): LookMarks;
  defaultLookSettings(): LookSettings;
  /** The style sheet that carries the look. */
  lookSheet(request: LookSheetRequest): string;
}

export const READER_SETTINGS = {
  setting: "app",
  setSetting: "app, nothing",
  settingFlag: "app",
  setSettingFlag: "app, nothing",
  lookMarks: "core host",
  defaultLookSettings: "core host",
  lookSheet: "core host",
} as const satisfies Routes<ReaderSettingsRequests>;
