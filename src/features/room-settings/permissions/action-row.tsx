/*
 * Renders one permission with its words and a group of role buttons. The row record arrives ready
 * made, so nothing is worked out here about who may choose what; a press on another role is passed
 * up through onPick.
 */
import { classNames } from "../../../common/controls/class-names.ts";
import ring from "../../../common/controls/focus/focus-ring.module.css";
import type { Role } from "../../../shared/core-port/people.ts";
import styles from "./action-row.module.css";
import type { ActionRowRecord, RoleSegment } from "./permission-rows.ts";

interface ActionRowProps {
  readonly row: ActionRowRecord;
  /** A role is being written. */
  readonly busy: boolean;
  readonly onPick: (role: Role) => void;
}

/** Something that people do in a room, and the role that it needs. */
export function ActionRow({ row, busy, onPick }: ActionRowProps) {
  // The custom text is present when the needed level matches no role. No segment is selected then,
  // and the text is what tells the reader the present requirement.
  const { name, description, custom, segments } = row;
  return (
    <div className={styles.row}>
      <div className={styles.words}>
        <div className={styles.name}>{name}</div>
        <p className={styles.description}>{description}</p>
      </div>
      {custom && <span className={styles.custom}>{custom}</span>}
      <RolePicker label={name} segments={segments} busy={busy} onPick={onPick} />
    </div>
  );
}

interface RolePickerProps {
  readonly label: string;
  readonly segments: readonly RoleSegment[];
  readonly busy: boolean;
  readonly onPick: (role: Role) => void;
}

/**
 * While busy, the whole group is disabled, so a second role can't be picked during a write.
 */
function RolePicker({ label, segments, busy, onPick }: RolePickerProps) {
  return (
    <div role="radiogroup" aria-label={label} className={styles.picker}>
      {segments.map(({ role, label: words, selected, disabled }) => (
        <button
          key={role}
          type="button"
          role="radio"
          aria-checked={selected}
          disabled={busy || disabled}
          onClick={() => {
            // Pressing the role that already applies would only cause a needless write.
            if (!selected) onPick(role);
          }}
          className={classNames(styles.segment, selected && styles.selected, ring.ring)}
        >
          {words}
        </button>
      ))}
    </div>
  );
}
