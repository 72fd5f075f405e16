/*
 * Draws the picture, title and tip for an inbox tab with nothing in it, looked up by `kind` in a
 * fixed table.
 */
import { PROTIP_CAPITALS } from "../../common/controls/dialogs/dialog-words.ts";
import { Glyph } from "../../common/controls/glyphs/glyph.tsx";
import type { GlyphName } from "../../common/controls/glyphs/icons.ts";
import styles from "./inbox-empty-state.module.css";

interface Saying {
  readonly glyph: GlyphName;
  readonly title: string;
  readonly tip: string;
}

/**
 * `as const` keeps the keys and glyph names literal, and `satisfies` checks each entry against
 * `Saying`. The keys are also the kinds the component accepts, so another entry here is at once
 * another allowed `kind`.
 */
const SAYINGS = {
  CaughtUp: {
    glyph: "Tray",
    title: "You're all caught up!",
    tip: "Open the inbox by pressing CTRL+I and mark your top message as read with CTRL+Shift+E.",
  },
  NoMentions: {
    glyph: "At",
    title: "You made it through everything!",
    tip: "Whenever someone mentions you, it will be saved here for as long as your homeserver keeps it.",
  },
} as const satisfies Record<string, Saying>;

/** Stands where a tab of the inbox has nothing to show. */
export function InboxEmptyState({ kind }: { readonly kind: keyof typeof SAYINGS }) {
  const { glyph, title, tip } = SAYINGS[kind];
  // The glyphs are hidden from assistive technology, since the title and tip carry the meaning.
  return (
    <div className={styles.state}>
      <div aria-hidden="true" className={styles.picture}>
        <Glyph name={glyph} />
        <Glyph name="StarFour" className={styles.star} />
        <Glyph name="SparkleDashes" className={styles.sparkle} />
      </div>
      <p className={styles.title}>{title}</p>
      <p className={styles.tip}>
        <strong className={styles.protip}>{PROTIP_CAPITALS}</strong> {tip}
      </p>
    </div>
  );
}
