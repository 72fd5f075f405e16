/** The theme that the reader picks; "System" follows the system's light or dark. */
export const THEME_CHOICES = ["System", "Light", "Ash", "Dark", "Onyx"] as const;
export type ThemeChoice = (typeof THEME_CHOICES)[number];
/** The theme that stands for a dark system. */
export type DarkThemeChoice = "Ash" | "Dark" | "Onyx";
export const APP_ICON_CHOICES = ["Default", "Flat", "Dark"] as const;
export type AppIconChoice = (typeof APP_ICON_CHOICES)[number];

/** When a spoiler shows without being revealed. */
export type SpoilerDisplay = "OnClick" | "Moderated" | "Always";

/** Where the rooms that lie in no space are listed. */
export type RoomsPlacement = "Server" | "DirectMessages" | "HomeSection";
/** Holds until the reader chooses one, and until the core has told which. */
export const DEFAULT_ROOMS_PLACEMENT: RoomsPlacement = "Server";

/** What a search goes through: the open room, or the whole place that it stands in. */
export type SearchScope = "Room" | "Place";
/** Holds until the reader chooses one, and until the core has told which. */
export const DEFAULT_SEARCH_SCOPE: SearchScope = "Room";

/** The reader's switches that need no more than on and off. */
export type SettingFlag =
  | "UnderlineLinks"
  | "SwitchIndicators"
  | "SaturateCustomColours"
  | "SyncContrast"
  | "ReducedMotion"
  | "SyncMotion"
  | "GifsWhenFocused"
  | "LinkMedia"
  | "UploadedMedia"
  | "Embeds"
  | "Reactions"
  | "ThreadSplitView"
  | "ReadReceipts"
  | "ChatPreview"
  | "ConvertEmoticons"
  | "SendButton"
  | "Spellcheck";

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
