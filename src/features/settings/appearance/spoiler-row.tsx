/*
 * Shows a picker for the spoiler setting and writes the pick to the core. The picker draws what
 * the store holds, not a local copy, so a pick shows once the store has it.
 */
import { Picker } from "../../../common/controls/fields/picker.tsx";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { MESSAGES_WORDS } from "../failure-words.ts";
import { APPEARANCE_SECTION_WORDS } from "../navigation/section-words.ts";
import { rowAnchor } from "../pane/anchors.ts";
import { useKept } from "../rows/use-kept.ts";
import styles from "./spoiler-row.module.css";

const row = APPEARANCE_SECTION_WORDS.rows.spoilers;

const OPTIONS = [
  { key: "OnClick", label: "On click" },
  { key: "Moderated", label: "In rooms I moderate" },
  { key: "Always", label: "Always" },
] as const;

/** Where spoilers show without a press. */
export function SpoilerRow({ core }: { readonly core: Pick<Core, "setting" | "setSetting"> }) {
  const display = useStore(core.setting("spoilerDisplay"));
  const keep = useKept();
  // The picker hands back a plain string. Finding it among the options narrows it to a value that
  // the setting takes, and an unknown key writes nothing.
  const choose = (key: string): void => {
    const option = OPTIONS.find((one) => one.key === key);
    if (option) keep(core.setSetting("spoilerDisplay", option.key), MESSAGES_WORDS);
  };
  // The visible label is hidden from screen readers because the picker carries the same text,
  // which would otherwise be read twice. Until the setting is known, the picker shows "On click"
  // and is disabled.
  return (
    <div {...rowAnchor(row)} className={styles.row}>
      <span aria-hidden="true" className={styles.label}>
        {row.label}
      </span>
      <div className={styles.picker}>
        <Picker
          kind="ExactlyOne"
          label={row.label}
          options={OPTIONS}
          chosen={display ?? "OnClick"}
          disabled={display === undefined}
          onChoose={choose}
        />
      </div>
    </div>
  );
}
