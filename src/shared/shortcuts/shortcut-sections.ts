/*
 * Groups the listed shortcuts under their headings and drops headings left empty. With the default
 * catalogue "Miscellaneous" disappears, as none of its rows is listed.
 */
import { SHORTCUT_CATALOGUE, type ShortcutEntry } from "./shortcut-catalogue.ts";

/** Shortcuts that the reader is shown under one heading. */
interface ShortcutSection {
  readonly name: ShortcutEntry["section"];
  readonly note?: string;
  readonly entries: readonly ShortcutEntry[];
}

/**
 * The headings appear in this order, and a section left out here would lose its shortcuts from the
 * lists.
 */
const SECTION_ORDER: readonly ShortcutEntry["section"][] = ["Messages", "Navigation", "Chat", "Miscellaneous"];

const MESSAGES_NOTE = "These shortcuts work when focused on a message.";

/** The shortcuts that the reader's lists show. */
export const shortcutSections = (
  catalogue: readonly ShortcutEntry[] = SHORTCUT_CATALOGUE,
): readonly ShortcutSection[] =>
  SECTION_ORDER.map((name) => ({
    name,
    ...(name === "Messages" && { note: MESSAGES_NOTE }),
    entries: catalogue.filter(({ section, listed }) => section === name && listed),
  })).filter(({ entries }) => entries.length > 0);
