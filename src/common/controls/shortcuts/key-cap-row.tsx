/*
 * Draws keys as caps: one row for keys held together, and one such row for each gesture of a
 * shortcut. `ShortcutCaps` has `keyCapsOf` translate each gesture for the reader's layout and
 * platform, and leaves the drawing to `KeyCapRow`.
 */
import type { DesktopPlatform } from "../../../shared/bridge/payloads.ts";
import type { Gesture } from "../../../shared/shortcuts/shortcut-catalogue.ts";
import { classNames } from "../class-names.ts";
import styles from "./key-cap-row.module.css";
import { keyCapsOf } from "./key-caps.ts";
import type { KeyLayout } from "./key-layout.ts";

type KeyCapSize = "Regular" | "Compact";

interface KeyCapRowProps {
  /**
   * No text may occur twice, as each cap's text is also its React key.
   */
  readonly caps: readonly string[];
  readonly size?: KeyCapSize | undefined;
  readonly className?: string | undefined;
}

/** Keys to press together. */
export function KeyCapRow({ caps, size = "Regular", className }: KeyCapRowProps) {
  return (
    <span className={classNames(styles.caps, size === "Compact" && styles.compact, className)}>
      {caps.map((cap) => (
        <kbd key={cap} className={styles.cap}>
          <span className={styles.face}>{cap}</span>
        </kbd>
      ))}
    </span>
  );
}

interface ShortcutCapsProps {
  readonly gestures: readonly Gesture[];
  readonly layout: KeyLayout;
  readonly platform: DesktopPlatform;
  readonly size?: KeyCapSize | undefined;
}

/** The keys of a shortcut, a row for each way of pressing it. */
export function ShortcutCaps({ gestures, layout, platform, size }: ShortcutCapsProps) {
  return gestures.map((gesture) => {
    // The joined caps, such as "CTRL /", are the row's key, so the gestures of one shortcut must
    // differ in what is printed.
    const caps = keyCapsOf(gesture, layout, platform);
    return <KeyCapRow key={caps.join(" ")} caps={caps} size={size} />;
  });
}
