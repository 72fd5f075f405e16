/*
 * Lists the app's shortcuts as key caps that suit the keyboard layout and the platform. The layout
 * is read once at the top and passed down with the platform through the groups to each row, so all
 * rows are drawn for the same keyboard. Until there is a layout, an empty element marked as unread
 * stands in for the whole list, though the heading is already there.
 */
import { ShortcutCaps } from "../../../common/controls/shortcuts/key-cap-row.tsx";
import type { KeyLayout } from "../../../common/controls/shortcuts/key-layout.ts";
import { useKeyLayout } from "../../../common/controls/shortcuts/use-key-layout.ts";
import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import { type ShortcutEntry, shortcutEntry } from "../../../shared/shortcuts/shortcut-catalogue.ts";
import { shortcutSections } from "../../../shared/shortcuts/shortcut-sections.ts";
import { SYSTEM_SECTION_WORDS } from "../navigation/section-words.ts";
import { rowAnchor } from "../pane/anchors.ts";
import { SubsectionHeading } from "../pane/subsection-heading.tsx";
import styles from "./default-keybinds-section.module.css";

const { subsections, rows } = SYSTEM_SECTION_WORDS;

/**
 * Travels as one bundle: groups and rows spread it onwards, so a field added here reaches
 * ShortcutCaps as well.
 */
interface Keyboard {
  readonly layout: KeyLayout;
  readonly platform: DesktopPlatform;
}

/** The app's shortcuts as the keys of the reader's own keyboard. */
export function DefaultKeybindsSection({ platform }: Pick<Keyboard, "platform">) {
  const layout = useKeyLayout();
  return (
    <>
      <SubsectionHeading subsection={subsections.defaultKeybinds} />
      {layout ? (
        <>
          <ul {...rowAnchor(rows.shortcutsList)} className={styles.card}>
            <KeybindRow
              name={rows.shortcutsList.label}
              entry={shortcutEntry("KeyboardCombos")}
              layout={layout}
              platform={platform}
            />
          </ul>
          <KeybindGroups layout={layout} platform={platform} />
        </>
      ) : (
        <div data-unread="" />
      )}
    </>
  );
}

/**
 * Returns a bare array, so each section needs its own key.
 */
function KeybindGroups(keyboard: Keyboard) {
  return shortcutSections().map(({ name: section, note, entries }) => {
    // The section's name serves as key and as part of the id, so two sections of the same name
    // would clash, and the second would be labelled by the first one's heading.
    const headingId = `default-keybinds-${section}`;
    return (
      <section key={section} aria-labelledby={headingId}>
        <h3 id={headingId} className={styles.heading}>
          {section}
        </h3>
        {note && <p className={styles.note}>{note}</p>}
        <ul className={styles.card}>
          {entries.map((entry) => (
            <KeybindRow key={entry.id} name={entry.name} entry={entry} {...keyboard} />
          ))}
        </ul>
      </section>
    );
  });
}

interface KeybindRowProps extends Keyboard {
  /**
   * Given apart from the entry because the row at the top is named by its settings label, while
   * grouped rows use the entry's own name.
   */
  readonly name: string;
  readonly entry: ShortcutEntry;
}

function KeybindRow({ name, entry, ...keyboard }: KeybindRowProps) {
  return (
    <li className={styles.row}>
      <span className={styles.name}>{name}</span>
      <span className={styles.caps}>
        <ShortcutCaps gestures={entry.gestures} size="Compact" {...keyboard} />
      </span>
    </li>
  );
}
