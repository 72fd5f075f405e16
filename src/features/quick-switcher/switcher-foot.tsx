import { classNames } from "../../common/controls/class-names.ts";
import { PROTIP } from "../../common/controls/dialogs/dialog-words.ts";
import ring from "../../common/controls/focus/focus-ring.module.css";
import styles from "./switcher-foot.module.css";

/** What a text begins with that looks for people, text channels or spaces only. The core reads them. */
const SWITCHER_PREFIXES = ["@", "#", "*"];

/** Tells how a search in the quick switcher is narrowed. */
export function SwitcherFoot({ onLearnMore }: { readonly onLearnMore: () => void }) {
  return (
    <p className={styles.foot}>
      <strong className={styles.protip}>{PROTIP}</strong> Start searches with{" "}
      {SWITCHER_PREFIXES.map((prefix) => (
        <kbd key={prefix} className={styles.cap}>
          {prefix}
        </kbd>
      ))}
      to narrow results.{" "}
      <button type="button" onClick={() => onLearnMore()} className={classNames(ring.ring, styles.more)}>
        Learn more
      </button>
    </p>
  );
}
