/*
 * Lists the shortcuts in sections, each with a heading, an optional note and one tile per
 * shortcut. Layout and platform are only passed through, down to the caps that draw the keys.
 */
import { ShortcutCaps } from "../../common/controls/shortcuts/key-cap-row.tsx";
import type { KeyLayout } from "../../common/controls/shortcuts/key-layout.ts";
import type { DesktopPlatform } from "../../shared/bridge/payloads.ts";
import type { ShortcutEntry } from "../../shared/shortcuts/shortcut-catalogue.ts";
import { shortcutSections } from "../../shared/shortcuts/shortcut-sections.ts";
import styles from "./combo-sections.module.css";

interface CapsSource {
  readonly layout: KeyLayout;
  readonly platform: DesktopPlatform;
}

/** The shortcuts by what they are for. */
export function ComboSections(source: CapsSource) {
  // A section's name is its React key and also part of the heading's id, by which the section is
  // labelled: "Chat" gives `combos-Chat`. Two sections of the same name would clash in both.
  return shortcutSections().map(({ name, note, entries }) => (
    <section key={name} aria-labelledby={`combos-${name}`} className={styles.section}>
      <h2 id={`combos-${name}`} className={styles.heading}>
        {name}
      </h2>
      {note && <p className={styles.note}>{note}</p>}
      <ul className={styles.tiles}>
        {entries.map((entry) => (
          <ComboTile key={entry.id} entry={entry} {...source} />
        ))}
      </ul>
    </section>
  ));
}

/**
 * Whatever isn't the entry stays together in `source` and goes on to the caps.
 */
function ComboTile({ entry, ...source }: CapsSource & { readonly entry: ShortcutEntry }) {
  return (
    <li className={styles.tile}>
      <span className={styles.name}>{entry.name}</span>
      <ShortcutCaps gestures={entry.gestures} {...source} />
    </li>
  );
}
