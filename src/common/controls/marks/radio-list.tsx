/*
 * Draws a group of native radio inputs, each inside a label, so that a press anywhere in the row
 * picks its choice. The owner keeps the choice: a press only calls `onChoose`, and the marks move
 * once a new `chosen` comes back.
 */
import { type ReactNode, useId } from "react";
import styles from "./radio-list.module.css";
import { RadioRing } from "./radio-ring.tsx";

interface RadioChoice<Key extends string> {
  readonly key: Key;
  readonly content: ReactNode;
}

interface RadioListProps<Key extends string> {
  readonly label: string;
  readonly choices: readonly RadioChoice<Key>[];
  /**
   * While undefined, no row is marked.
   */
  readonly chosen: Key | undefined;
  readonly onChoose: (key: Key) => void;
  readonly className?: string | undefined;
}

/** One of several choices, each in a row that takes the press as a whole. */
export function RadioList<Key extends string>({ label, choices, chosen, onChoose, className }: RadioListProps<Key>) {
  // The shared name makes the inputs one group for the browser, apart from other lists on the
  // page.
  const group = useId();
  return (
    <div role="radiogroup" aria-label={label} className={className}>
      {choices.map(({ key, content }) => (
        <label key={key} className={styles.row}>
          <input
            type="radio"
            name={group}
            checked={key === chosen}
            onChange={() => onChoose(key)}
            className={styles.radio}
          />
          <RadioRing kind={key === chosen ? "Chosen" : "Unchosen"} size="List" className={styles.ring} />
          <span className={styles.content}>{content}</span>
        </label>
      ))}
    </div>
  );
}
