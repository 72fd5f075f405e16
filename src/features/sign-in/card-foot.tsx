import { useEffect, useRef } from "react";
import { Button } from "../../common/controls/buttons/button.tsx";
import { classNames } from "../../common/controls/class-names.ts";
import { hasHadInput } from "../../common/core/reader-input.ts";
import styles from "./card.module.css";

interface CardFootProps {
  readonly label: string;
  readonly canSubmit: boolean;
  readonly stage: string | undefined;
  readonly problem: string | undefined;
  readonly notice?: { readonly id: string; readonly text: string } | undefined;
  /** Given while there is something to cancel. */
  readonly onCancel?: (() => void) | undefined;
  readonly actions?: readonly { readonly label: string; readonly onPress: () => void }[];
}

/** The end of a sign-in card: the button that submits it, how that goes, and what else the reader can do. */
export function CardFoot({ label, canSubmit, stage, problem, notice, onCancel, actions = [] }: CardFootProps) {
  const foot = useRef<HTMLDivElement>(null);
  // In a low window the foot comes below its edge, first when the password is asked for. A reader who has yet to press
  // anything begins at the card's title.
  // biome-ignore lint/correctness/useExhaustiveDependencies(stage): its line comes below the edge too.
  // biome-ignore lint/correctness/useExhaustiveDependencies(problem): the same.
  useEffect(() => {
    if (hasHadInput()) foot.current?.scrollIntoView({ block: "nearest" });
  }, [stage, problem]);
  return (
    <div
      ref={foot}
      // What is waited for takes its room a moment later.
      onAnimationEnd={() => foot.current?.scrollIntoView({ block: "nearest" })}
      className={styles.foot}
    >
      <Button kind="Primary" size="Large" type="submit" disabled={!canSubmit}>
        {label}
      </Button>
      {/* Always there: words that come together with their region may not be read out. */}
      <div role="status">{stage && <p className={styles.line}>{stage}</p>}</div>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      {notice && (
        <p id={notice.id} className={styles.line}>
          {notice.text}
        </p>
      )}
      {onCancel && (
        <Button
          kind="Row"
          type="button"
          className={classNames(styles.action, styles.cancel)}
          onClick={() => onCancel()}
        >
          Cancel
        </Button>
      )}
      {actions.map(({ label: action, onPress }) => (
        <Button key={action} kind="Row" type="button" className={styles.action} onClick={() => onPress()}>
          {action}
        </Button>
      ))}
    </div>
  );
}
