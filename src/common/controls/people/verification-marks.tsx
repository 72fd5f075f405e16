import type { Verification } from "../../../shared/core-port/people.ts";
import { Tooltip } from "../cards/tooltip.tsx";
import { VerifiedMark } from "../marks/marks.tsx";
import styles from "./verification-marks.module.css";

interface VerificationMarksProps {
  readonly verification: Verification;
  readonly size?: "Medium" | undefined;
}

/** Stands after a person's name, and says whether the reader has verified them. */
export function VerificationMarks({ verification, size }: VerificationMarksProps) {
  if (verification === "NotVerified") return null;
  const isVerified = verification === "Verified";
  const words = isVerified ? "Verified" : "Their identity changed since you verified them";
  return (
    <Tooltip text={words} placement="Above">
      <span role="img" aria-label={words} data-mark={verification} className={styles.mark}>
        <VerifiedMark verified={isVerified} size={size} />
      </span>
    </Tooltip>
  );
}
