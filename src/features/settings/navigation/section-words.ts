/**
 * What the settings' sections call their parts. The sections draw these words, the navigation lists them and the search
 * looks through them, so that a setting is found by what the reader sees.
 */

/** A part of a section with a heading of its own. */
export interface Subsection {
  /** Marks the heading in the page, for the navigation to scroll to. */
  readonly id: string;
  /**
   * The heading's text, and what the search compares with the term. The id is not searched.
   */
  readonly title: string;
}

/** A setting that the search finds. */
export interface SettingRow {
  /** Marks the row in the page, for the search to scroll to; no heading of its section has the same mark. */
  readonly anchor: string;
  /**
   * Only this is searched, not the mark or the key. "media" therefore doesn't find the row marked
   * "media", whose label speaks of images and videos.
   */
  readonly label: string;
}

/** One section's words, its headings and rows in the order in which it draws them. */
export interface SectionWords {
  /**
   * Looked at before headings and rows. A term found here finds the section whole, with all its
   * headings listed and no marks to land on.
   */
  readonly name: string;
  /**
   * The order of the keys counts: subEntriesOf lists the values as they stand, and currentAt takes
   * the last heading passed, so it would name the wrong one if they were out of order.
   */
  readonly subsections: Readonly<Record<string, Subsection>>;
  /**
   * The navigation doesn't list these. A found row keeps its section in view and adds its mark to
   * those handed on when the section is chosen.
   */
  readonly rows: Readonly<Record<string, SettingRow>>;
}

/**
 * The return type makes id and title plain strings, so "as const" below keeps the exact text of a
 * section's name but not that of its headings.
 */
const subsection = (id: string, title: string): Subsection => ({ id, title });
const row = (anchor: string, label: string): SettingRow => ({ anchor, label });

/**
 * "satisfies" checks the shape and still leaves each key known to the type checker. Annotated as
 * SectionWords instead, the object would count as having any string for a key, and a misspelt one
 * could go unnoticed.
 */
export const ACCOUNT_SECTION_WORDS = {
  name: "My Account",
  subsections: {
    accountStatus: subsection("account-status", "Account Status"),
    ignoredUsers: subsection("ignored-users", "Ignored Users"),
  },
  rows: { signOut: row("sign-out", "Sign Out") },
} as const satisfies SectionWords;

/**
 * Without headings, nothing is listed under the entry, yet the row can be found: "recovery" gives
 * no headings and the mark "recovery". The label's capitals make no difference to that.
 */
export const ENCRYPTION_SECTION_WORDS = {
  name: "Encryption",
  subsections: {},
  rows: { recovery: row("recovery", "RECOVERY") },
} as const satisfies SectionWords;

/**
 * The term "device" is in the name, so this section is found whole and its row adds no mark. The
 * same term finds Appearance by a row, with the mark "device-theme".
 */
export const DEVICES_SECTION_WORDS = {
  name: "Devices",
  subsections: {},
  rows: { devices: row("devices", "DEVICES") },
} as const satisfies SectionWords;

/**
 * The marks of headings and rows end up in one map in anchorTops, where a repeated mark would
 * overwrite the place of the earlier one. The heading "search" and the row "search-scope"
 * therefore need marks of their own.
 */
export const APPEARANCE_SECTION_WORDS = {
  name: "Appearance",
  subsections: {
    theme: subsection("theme", "Theme"),
    appIcon: subsection("app-icon", "App Icon"),
    messages: subsection("messages", "Messages"),
    chatBox: subsection("chat-box", "Chat Box"),
    search: subsection("search", "Search"),
    rooms: subsection("rooms-outside-spaces", "Rooms Outside Spaces"),
  },
  rows: {
    deviceTheme: row("device-theme", "Same as Device Theme"),
    defaultThemes: row("default-themes", "Default Themes"),
    colourThemes: row("colour-themes", "Colour Themes"),
    accentColour: row("accent-colour", "Accent Colour"),
    cornerRoundness: row("corner-roundness", "Corner Roundness"),
    themeFile: row("theme-file", "Theme File"),
    media: row("media", "Show images, videos and lolcats"),
    linkMedia: row("link-media", "When posted as links to chat"),
    uploadedMedia: row("uploaded-media", "When uploaded directly"),
    embeds: row("embeds", "Show embeds and preview website links"),
    reactions: row("reactions", "Show emoji reactions on messages"),
    spoilers: row("spoilers", "Show spoiler content"),
    threadSplitView: row("thread-split-view", "Open threads in split view"),
    readReceipts: row("read-receipts", "Show read receipts"),
    chatPreview: row("chat-preview", "Preview emoji, mentions and markdown syntax as you type"),
    convertEmoticons: row("convert-emoticons", "Automatically convert emoticons in your messages to emoji"),
    sendButton: row("send-button", "Show send message button"),
    spellcheck: row("spellcheck", "Spellcheck"),
    searchScope: row("search-scope", "By default, searching"),
    roomsPlacement: row("rooms-placement", "Show rooms that are in no space as"),
  },
} as const satisfies SectionWords;

/**
 * The notifications section takes its switch's label and mark from here. "desktop" leads to that
 * row, while "notifications" is already in the name and finds the section whole.
 */
export const NOTIFICATIONS_SECTION_WORDS = {
  name: "Notifications",
  subsections: {},
  rows: { desktopNotifications: row("desktop-notifications", "Show desktop notifications") },
} as const satisfies SectionWords;

/**
 * "automatically" is not in the name but in the row, so it gives the mark "auto-updates". Rows of
 * Appearance and System hold the word too, which makes three sections found.
 */
export const UPDATES_SECTION_WORDS = {
  name: "Updates",
  subsections: {},
  rows: { autoUpdates: row("auto-updates", "Update automatically") },
} as const satisfies SectionWords;

/**
 * "tray" finds one row and no heading, so the entry stays with nothing listed under it and the
 * mark "minimise-to-tray". "system" finds all three headings by the name, and the tray row's mark
 * is left out.
 */
export const SYSTEM_SECTION_WORDS = {
  name: "System",
  subsections: {
    general: subsection("general", "General"),
    defaultKeybinds: subsection("default-keybinds", "Default Keybinds"),
    advanced: subsection("advanced", "Advanced"),
  },
  rows: {
    loginItem: row("login-item", "Automatically open Talvero when your computer starts up"),
    startMinimised: row("start-minimised", "Start Talvero minimised"),
    minimiseToTray: row("minimise-to-tray", "Minimise Talvero to System Tray"),
    hardwareAcceleration: row("hardware-acceleration", "Enable Hardware Acceleration"),
    shortcutsList: row("shortcuts-list", "Show Keyboard Shortcuts List"),
    verboseLogging: row("verbose-logging", "Verbose logging"),
    logFolder: row("log-folder", "LOG FOLDER"),
  },
} as const satisfies SectionWords;

/**
 * The key reducedMotion stands for a heading and for a row, which is fine since they are separate
 * records; their marks must differ. "reduced" finds both and gives "reduced-motion", then
 * "enable-reduced-motion".
 */
export const ACCESSIBILITY_SECTION_WORDS = {
  name: "Accessibility",
  subsections: {
    textReadability: subsection("text-readability", "Text Readability"),
    visualDensity: subsection("visual-density", "Visual Density"),
    colourContrast: subsection("colour-contrast", "Colour & Contrast"),
    reducedMotion: subsection("reduced-motion", "Reduced Motion"),
  },
  rows: {
    textSize: row("text-size", "Text size in chat"),
    underlineLinks: row("underline-links", "Always underline links"),
    uiDensity: row("ui-density", "UI Density"),
    messageDisplay: row("message-display", "Chat Message Display"),
    groupSpacing: row("group-spacing", "Space Between Message Groups"),
    zoom: row("zoom", "Zoom level"),
    saturation: row("saturation", "Saturation"),
    saturateCustomColours: row("saturate-custom-colours", "Apply saturation setting to custom colours"),
    syncContrast: row("sync-contrast", "Sync contrast settings"),
    switchIndicators: row("switch-indicators", "Show on/off indicators"),
    relatedSettings: row("related-settings", "Related Settings"),
    reducedMotion: row("enable-reduced-motion", "Enable Reduced Motion"),
    syncMotion: row("sync-motion", "Sync with computer setting"),
    gifsWhenFocused: row("gifs-when-focused", "Play GIFs when Talvero is focused"),
  },
} as const satisfies SectionWords;

/**
 * With no headings or rows, this is found by its name alone; a term that isn't in the name takes
 * it out of the navigation.
 */
export const CHANGELOG_SECTION_WORDS = { name: "Changelog", subsections: {}, rows: {} } as const satisfies SectionWords;
