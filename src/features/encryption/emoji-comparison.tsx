import { useLayoutEffect, useRef } from "react";
import { Button } from "../../common/controls/buttons/button.tsx";
import { useFocusBack } from "../../common/controls/focus/use-focus-back.ts";
import type { ComparedEmoji } from "../../shared/core-port/encryption.ts";
import styles from "./emoji-comparison.module.css";

interface EmojiComparisonProps {
  readonly emojis: readonly ComparedEmoji[];
  readonly problem: string | undefined;
  /** An answer is on its way. */
  readonly answering: boolean;
  readonly onMatch: () => void;
  readonly onNoMatch: () => void;
}

/** The emoji that both sides of a verification show, and the reader's answer whether they are the same. */
export function EmojiComparison({ emojis, problem, answering, onMatch, onNoMatch }: EmojiComparisonProps) {
  const root = useRef<HTMLDivElement>(null);
  useFocusBack(answering);
  useLayoutEffect(() => {
    const element = root.current;
    return () => {
      // The answers go with the emoji. No other button takes their focus: a second press would call all off.
      const { activeElement, body } = document;
      if (activeElement !== body && !element?.contains(activeElement)) return;
      element?.closest<HTMLElement>('[tabindex="-1"]')?.focus();
    };
  }, []);
  return (
    <div ref={root}>
      <ol aria-label="Emoji to compare" className={styles.emojis}>
        {emojis.map(({ symbol, description }, index) => (
          <li key={index} className={styles.emoji}>
            <span aria-hidden="true" className={styles.symbol}>
              {symbol}
            </span>
            <span className={styles.description}>{description}</span>
          </li>
        ))}
      </ol>
      {problem && (
        <p role="alert" className={styles.problem}>
          {problem}
        </p>
      )}
      <div className={styles.answers}>
        <Button kind="Primary" type="button" disabled={answering} onClick={() => onMatch()}>
          They match
        </Button>
        <Button kind="Row" type="button" disabled={answering} onClick={() => onNoMatch()}>
          They don't match
        </Button>
      </div>
    </div>
  );
}
