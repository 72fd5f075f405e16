/*
 * Joins the emoji comparison to the verification store: each button sends its answer through one
 * shared function, which keeps whether an answer is under way and what went wrong. The comparison
 * itself only draws that state.
 */
import { useState } from "react";
import type { VerificationStore } from "../../common/core/encryption/verification-store.ts";
import type { ComparedEmoji } from "../../shared/core-port/encryption.ts";
import { Logger } from "../../shared/log.ts";
import styles from "./emoji-comparison.module.css";
import { EmojiComparison } from "./emoji-comparison.tsx";

const logger = new Logger("features/encryption/answered-comparison");

interface AnsweredComparisonProps {
  readonly emojis: readonly ComparedEmoji[];
  readonly verification: VerificationStore;
}

/** The comparison of the verification under way. What follows an answer comes as the verification's next stage. */
export function AnsweredComparison({ emojis, verification }: AnsweredComparisonProps) {
  const [answering, setAnswering] = useState(false);
  const [problem, setProblem] = useState<string>();
  const answer = async (send: () => Promise<void>): Promise<void> => {
    setAnswering(true);
    // Clears the message of an earlier failure, so that it doesn't stand beside a new attempt.
    setProblem(undefined);
    try {
      await send();
    } catch (error) {
      logger.warn("the answer to the emoji could not be sent", { error });
      setProblem("The answer could not be sent. Try again.");
    }
    // Reached after a failure too, since the catch above doesn't throw again. Without it the
    // buttons would stay disabled and the reader could not try once more.
    setAnswering(false);
  };
  return (
    <EmojiComparison
      emojis={emojis}
      problem={problem}
      answering={answering}
      onMatch={() => void answer(() => verification.confirm())}
      onNoMatch={() => void answer(() => verification.decline())}
    />
  );
}

/** The comparison as it stands among the notices. */
export function ComparisonCard(props: AnsweredComparisonProps) {
  return (
    <div className={styles.card}>
      <AnsweredComparison {...props} />
    </div>
  );
}
