/*
 * Ties each section's key to its words and derives the rest from that one table: the type of the
 * keys, the entries with their titles, and readings across all sections, which the search and the
 * list of headings both take through bySection. A section added to the table is searched at once,
 * but the navigation shows it only when it is also entered in one of the two lists.
 */
import type { GlyphName } from "../../../common/controls/glyphs/icons.ts";
import {
  ACCESSIBILITY_SECTION_WORDS,
  ACCOUNT_SECTION_WORDS,
  APPEARANCE_SECTION_WORDS,
  CHANGELOG_SECTION_WORDS,
  DEVICES_SECTION_WORDS,
  ENCRYPTION_SECTION_WORDS,
  NOTIFICATIONS_SECTION_WORDS,
  type SectionWords,
  type Subsection,
  SYSTEM_SECTION_WORDS,
  UPDATES_SECTION_WORDS,
} from "./section-words.ts";

/**
 * The keys name the sections in code and in findings, apart from the names that the reader sees:
 * MyAccount is shown as "My Account".
 */
const SECTION_WORDS = {
  MyAccount: ACCOUNT_SECTION_WORDS,
  Encryption: ENCRYPTION_SECTION_WORDS,
  Devices: DEVICES_SECTION_WORDS,
  Appearance: APPEARANCE_SECTION_WORDS,
  Notifications: NOTIFICATIONS_SECTION_WORDS,
  Updates: UPDATES_SECTION_WORDS,
  System: SYSTEM_SECTION_WORDS,
  Accessibility: ACCESSIBILITY_SECTION_WORDS,
  Changelog: CHANGELOG_SECTION_WORDS,
} as const satisfies Record<string, SectionWords>;

/** A page of the settings. */
export type SettingsSection = keyof typeof SECTION_WORDS;

export interface NavigationEntry {
  readonly section: SettingsSection;
  readonly title: string;
  readonly icon: GlyphName;
}

export const titleOf = (section: SettingsSection): string => SECTION_WORDS[section].name;

const entry = (section: SettingsSection, icon: GlyphName): NavigationEntry => ({
  section,
  title: titleOf(section),
  icon,
});

/** What the navigation lists for the reader's own settings. */
export const USER_SETTINGS: readonly NavigationEntry[] = [
  entry("MyAccount", "User"),
  entry("Encryption", "Lock"),
  entry("Devices", "Monitor"),
  entry("Appearance", "Palette"),
  entry("Notifications", "Bell"),
];

/** What it lists for the app's. */
export const APP_SETTINGS: readonly NavigationEntry[] = [
  entry("Updates", "ArrowsClockwise"),
  entry("System", "Keyboard"),
  entry("Accessibility", "PersonSimpleCircle"),
  entry("Changelog", "Scroll"),
];

/** Reads something of every section's words. */
export function bySection<Value>(read: (words: SectionWords) => Value): Readonly<Record<SettingsSection, Value>> {
  // What is read may be undefined, as it is for a section the search doesn't find. The key stays
  // even so, and whoever counts the results must filter the values.
  const readings = Object.entries(SECTION_WORDS).map(([section, words]) => [section, read(words)]);
  // Object.fromEntries forgets which keys it was given. The cast holds because there is one
  // reading for each key of the table.
  return Object.fromEntries(readings) as Record<SettingsSection, Value>;
}

export const subEntriesOf = ({ subsections }: SectionWords): readonly Subsection[] => Object.values(subsections);

/** The headings of every section, in the order in which it draws them. */
export const SECTION_SUBSECTIONS = bySection(subEntriesOf);
