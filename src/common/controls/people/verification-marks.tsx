import type { Verification } from "../../../shared/core-port/people.ts";
import { Tooltip } from "../cards/tooltip.tsx";
import { classNames } from "../class-names.ts";
import { VerifiedMark } from "../marks/marks.tsx";
import styles from "./verification-marks.module.css";

/** What a mark says; nothing for somebody who has none. */
export function verificationWords(verification: Verification): string | undefined {
  if (verification === "NotVerified") return undefined;
  return verification === "Verified" ? "Verified" : "Their identity changed since you verified them";
}

interface VerificationMarksProps {
  readonly verification: Verification;
  readonly size?: "Medium" | undefined;
}

/** Stands after a person's name, and says whether the reader has verified them. */
export function VerificationMarks({ verification, size }: VerificationMarksProps) {
  const words = verificationWords(verification);
  return words && <TrustMark words={words} isGood={verification === "Verified"} mark={verification} size={size} />;
}

/** What the mark of a message says that came in the clear in an encrypted room. */
export const IN_THE_CLEAR = "Not encrypted";

interface TrustMarkProps {
  readonly words: string;
  readonly isGood?: boolean;
  /** What it is for tests. */
  readonly mark: string;
  readonly size?: "Medium" | undefined;
  readonly className?: string | undefined;
}

/** A small sign that says in a tooltip how far somebody or something is to be trusted. */
export function TrustMark({ words, isGood = false, mark, size, className }: TrustMarkProps) {
  return (
    <Tooltip text={words} placement="Above">
      <span role="img" aria-label={words} data-mark={mark} className={classNames(styles.mark, className)}>
        <VerifiedMark verified={isGood} size={size} />
      </span>
    </Tooltip>
  );
}
