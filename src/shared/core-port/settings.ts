import { SKIN_TONES } from "./emoji.ts";

/** Each switch among the reader's settings, and whether it is on before they touch it. */
export const SETTING_FLAGS = {
  UnderlineLinks: false,
  SwitchIndicators: false,
  SaturateCustomColours: false,
  SyncContrast: true,
  ReducedMotion: false,
  SyncMotion: true,
  GifsWhenFocused: true,
  LinkMedia: true,
  UploadedMedia: true,
  Embeds: true,
  Reactions: true,
  ThreadSplitView: true,
  ReadReceipts: true,
  ChatPreview: true,
  ConvertEmoticons: true,
  SendButton: false,
  Spellcheck: true,
};
export type SettingFlag = keyof typeof SETTING_FLAGS;

/** What the reader chooses among in each other setting. The first of the values holds until they choose one. */
export const SETTING_CHOICES = {
  desktopNotifications: [true, false],
  autoUpdates: [true, false],
  verboseLogging: [false, true],
  /** Whether a reply mentions the answered message's author. */
  replyMention: [true, false],
  /** "System" follows the system's light or dark. */
  theme: ["System", "Light", "Ash", "Dark", "Onyx"],
  /** The theme that stands for a dark system. */
  deviceDarkTheme: ["Dark", "Ash", "Onyx"],
  appIcon: ["Default", "Flat", "Dark"],
  /** When a spoiler shows without being revealed. */
  spoilerDisplay: ["OnClick", "Moderated", "Always"],
  /** Where the rooms that lie in no space are listed. */
  roomsPlacement: ["Server", "DirectMessages", "HomeSection"],
  /** What a search goes through: the open room, or the whole place that it stands in. */
  searchScope: ["Room", "Place"],
  emojiSkinTone: SKIN_TONES,
} as const;
export type ChoiceName = keyof typeof SETTING_CHOICES;

/** The settings that can be more than a few values. `matrix-core/app/settings-store.ts` has their first ones. */
interface OpenSettings {
  readonly lookSettings: LookSettings;
  /** A colour theme's id, or "None". */
  readonly colourTheme: string;
  /** In pixels. */
  readonly channelListWidth: number | "Default";
}

export type SettingValues = { readonly [Name in ChoiceName]: (typeof SETTING_CHOICES)[Name][number] } & OpenSettings;
export type SettingName = keyof SettingValues;
export type SettingValue<Name extends SettingName = SettingName> = SettingValues[Name];
/** A setting's name with a value of its own. */
export type SettingChange = { [Name in SettingName]: [name: Name, value: SettingValue<Name>] }[SettingName];

export type ThemeChoice = SettingValue<"theme">;
export type DarkThemeChoice = SettingValue<"deviceDarkTheme">;
export type AppIconChoice = SettingValue<"appIcon">;
export type SpoilerDisplay = SettingValue<"spoilerDisplay">;
export type RoomsPlacement = SettingValue<"roomsPlacement">;
export type SearchScope = SettingValue<"searchScope">;

export type UiDensity = "Compact" | "Default" | "Spacious";
export type MessageDisplay = "Default" | "Compact";

/** The reader's look, always written as a whole. */
export interface LookSettings {
  /** Percent; 100 is the window as drawn. */
  readonly zoom: number;
  /** "#" and the colour's hex digits, with the alpha first where there is one. */
  readonly accent: string;
  /** Percent; 100 leaves colours as they are. */
  readonly saturation: number;
  /** The factor of every corner radius. */
  readonly roundness: number;
  /** The chat text's size in pixels. */
  readonly fontSize: number;
  readonly uiDensity: UiDensity;
  /** The pixels between message groups. */
  readonly groupSpacing: number;
  readonly messageDisplay: MessageDisplay;
}

/** The values on which the look's sliders rest, rising. */
export interface LookMarks {
  readonly zooms: readonly number[];
  readonly saturations: readonly number[];
  readonly fontSizes: readonly number[];
  readonly groupSpacings: readonly number[];
  readonly roundness: readonly number[];
}

/** A gradient over one of two base themes, which tints surfaces and text towards it. */
export interface ColourTheme {
  /** Upper snake case; the reader's choice is kept by it. */
  readonly id: string;
  readonly name: string;
  readonly baseTheme: "light" | "dark";
  /** The gradient's direction in degrees. */
  readonly angle: number;
  /** Each colour is "#" and six lower-case hex digits, each position a percentage. */
  readonly stops: readonly { readonly colour: string; readonly position: number }[];
  readonly overlayMultiplier?: number;
}

/** What a look sheet is built from. */
export interface LookSheetRequest {
  readonly settings: LookSettings;
  /** The saturation reaches name colours too. */
  readonly saturateCustomColours: boolean;
  readonly colourTheme?: ColourTheme;
  /** "LeftOut" gives the sheet for a window that the system's forced colours draw. */
  readonly colours: "Written" | "LeftOut";
}
