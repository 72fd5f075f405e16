import type { SignInWay } from "./account.ts";
import type { EmojiEntry, EmojiSection, SkinTone } from "./emoji.ts";
import type { RoomId } from "./identifiers.ts";
import type { Place, RememberedPlaces } from "./rooms.ts";
import type { Routes } from "./route.ts";
import type {
  AppIconChoice,
  DarkThemeChoice,
  LookMarks,
  LookSettings,
  LookSheetRequest,
  RoomsPlacement,
  SearchScope,
  SettingFlag,
  SpoilerDisplay,
  ThemeChoice,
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
  /** Whether a sign-out loses something that the reader wrote: messages that are not sent yet, or drafts. */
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
  emojiSkinTone(): SkinTone;
  setEmojiSkinTone(tone: SkinTone): void;
  rememberedPlaces(): RememberedPlaces;
  rememberPlace(place: Place): void;
  rememberRoom(place: Place, roomId: RoomId): void;
  forgetHomeRoom(): void;
  /** In pixels; nothing while the reader has set none. */
  channelListWidth(): number | undefined;
  /** An absent width forgets the one kept. */
  setChannelListWidth(width?: number): void;
}

export const APP = {
  quickReactions: "app",
  emojiSections: "app",
  searchEmoji: "app",
  emojiSkinTone: "app",
  setEmojiSkinTone: "app, nothing",
  rememberedPlaces: "app",
  rememberPlace: "app, nothing",
  rememberRoom: "app, nothing",
  forgetHomeRoom: "app, nothing",
  channelListWidth: "app",
  setChannelListWidth: "app, nothing",
} as const satisfies Routes<AppRequests>;

/** The reader's settings. A write that fails with kind "Store" holds until the app ends. */
export interface ReaderSettingsRequests {
  desktopNotifications(): boolean;
  setDesktopNotifications(on: boolean): void;
  autoUpdates(): boolean;
  setAutoUpdates(on: boolean): void;
  verboseLogging(): boolean;
  setVerboseLogging(on: boolean): void;
  /** Whether a reply mentions the answered message's author. */
  replyMention(): boolean;
  setReplyMention(on: boolean): void;
  lookSettings(): LookSettings;
  setLookSettings(look: LookSettings): void;
  theme(): ThemeChoice;
  setTheme(theme: ThemeChoice): void;
  deviceDarkTheme(): DarkThemeChoice;
  setDeviceDarkTheme(theme: DarkThemeChoice): void;
  /** The colour theme's id, or nothing when none is chosen. */
  colourTheme(): string | undefined;
  setColourTheme(id?: string): void;
  appIcon(): AppIconChoice;
  setAppIcon(icon: AppIconChoice): void;
  spoilerDisplay(): SpoilerDisplay;
  setSpoilerDisplay(display: SpoilerDisplay): void;
  roomsPlacement(): RoomsPlacement;
  setRoomsPlacement(placement: RoomsPlacement): void;
  searchScope(): SearchScope;
  setSearchScope(scope: SearchScope): void;
  settingFlag(flag: SettingFlag): boolean;
  setSettingFlag(flag: SettingFlag, on: boolean): void;
  lookMarks(): LookMarks;
  defaultLookSettings(): LookSettings;
  /** The style sheet that carries the look. */
  lookSheet(request: LookSheetRequest): string;
}

export const READER_SETTINGS = {
  desktopNotifications: "app",
  setDesktopNotifications: "app, nothing",
  autoUpdates: "app",
  setAutoUpdates: "app, nothing",
  verboseLogging: "app",
  setVerboseLogging: "app, nothing",
  replyMention: "app",
  setReplyMention: "app, nothing",
  lookSettings: "app",
  setLookSettings: "app, nothing",
  theme: "app",
  setTheme: "app, nothing",
  deviceDarkTheme: "app",
  setDeviceDarkTheme: "app, nothing",
  colourTheme: "app",
  setColourTheme: "app, nothing",
  appIcon: "app",
  setAppIcon: "app, nothing",
  spoilerDisplay: "app",
  setSpoilerDisplay: "app, nothing",
  roomsPlacement: "app",
  setRoomsPlacement: "core host",
  searchScope: "app",
  setSearchScope: "app, nothing",
  settingFlag: "app",
  setSettingFlag: "app, nothing",
  lookMarks: "core host",
  defaultLookSettings: "core host",
  lookSheet: "core host",
} as const satisfies Routes<ReaderSettingsRequests>;
