import type { Verification } from "../../../shared/core-port/people.ts";
import { Tooltip } from "../cards/tooltip.tsx";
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
  if (!words) return null;
  return (
    <Tooltip text={words} placement="Above">
      <span role="img" aria-label={words} data-mark={verification} className={styles.mark}>
        <VerifiedMark verified={verification === "Verified"} size={size} />
      </span>
    </Tooltip>
  );
}
