import { useId } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import { Switch } from "../../../common/controls/marks/switch.tsx";
import { EmojiSpans } from "../../../common/controls/messages/emoji-spans.tsx";
import type { AnchorAttributes } from "../pane/anchors.ts";
import styles from "./switch-row.module.css";

interface SwitchRowProps {
  readonly title: string;
  readonly sentence?: string | undefined;
  /** None until it has been read: the switch is off by then, and can't be pressed. */
  readonly checked: boolean | undefined;
  readonly disabled?: boolean | undefined;
  /** Shows the sign in the switch whatever the reader's setting. */
  readonly showsIndicator?: boolean | undefined;
  /** Takes the wanted value; the row shows it once its owner passes it. */
  readonly onToggle: (next: boolean) => void;
  /** One of a group of rows that no lines part. */
  readonly plain?: boolean | undefined;
  /** Gives a plain row the height of a button. */
  readonly tall?: boolean | undefined;
  /** For a row between lines that has none before it. */
  readonly lineAbove?: boolean | undefined;
  /** The mark by which the search finds the row. */
  readonly dataAttributes?: AnchorAttributes | undefined;
}

/** A setting that is on or off. `FlagRow` is one that the core keeps, and most switches are that. */
export function SwitchRow({
  title,
  sentence,
  checked,
  disabled = checked === undefined,
  showsIndicator,
  onToggle,
  plain = false,
  tall = false,
  lineAbove = false,
  dataAttributes,
}: SwitchRowProps) {
  const id = useId();
  const [titleId, sentenceId] = [`${id}title`, `${id}sentence`];
  return (
    <div
      {...dataAttributes}
      data-unread={checked === undefined || undefined}
      className={classNames(
        styles.row,
        plain ? styles.plain : styles.divided,
        plain && tall && styles.tall,
        plain && !sentence && styles.single,
        !plain && lineAbove && styles.lineAbove,
      )}
    >
      <div className={classNames(styles.text, disabled && styles.faded)}>
        <p id={titleId} className={styles.title}>
          {title}
        </p>
        {sentence && (
          <p id={sentenceId} className={styles.sentence}>
            <EmojiSpans text={sentence} />
          </p>
        )}
      </div>
      <Switch
        checked={checked === true}
        disabled={disabled}
        labelledBy={titleId}
        describedBy={sentence && sentenceId}
        showsIndicator={showsIndicator}
        onToggle={onToggle}
      />
    </div>
  );
}
