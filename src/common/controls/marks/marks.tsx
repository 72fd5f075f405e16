import { classNames } from "../class-names.ts";
import { Glyph } from "../glyphs/glyph.tsx";
import styles from "./marks.module.css";

interface VerifiedMarkProps {
  readonly verified: boolean;
  readonly size?: "Medium" | undefined;
  readonly className?: string | undefined;
}

/** Whether a device or a person is verified; the words beside it say so too. */
export function VerifiedMark({ verified, size, className }: VerifiedMarkProps) {
  return (
    <Glyph
      name={verified ? "SealCheck" : "Warning"}
      className={classNames(
        styles.verified,
        !verified && styles.unverified,
        size === "Medium" && styles.mediumVerified,
        className,
      )}
    />
  );
}

interface CountBadgeProps {
  readonly count: number;
  readonly kind: "Row" | "Rail";
  readonly className?: string | undefined;
}

export function CountBadge({ count, kind, className }: CountBadgeProps) {
  return <span className={classNames(styles.badge, kind === "Rail" && styles.onRail, className)}>{count}</span>;
}

/** The count that a badge shows; none where there is nothing to count. */
export const shownCount = (count: number): number | undefined => (count > 0 ? count : undefined);

/** The count of a room's or space's badge, in words. */
export const mentionsText = (count: number): string => (count === 1 ? "1 mention" : `${count} mentions`);

/** The sign before a channel's name. */
export function ChannelHash({ locked }: { readonly locked: boolean }) {
  return <Glyph name={locked ? "HashLock" : "Hash"} className={styles.hash} />;
}
