import { STATUS_DOT_MEASURES, type StatusDotSize } from "./face-geometry.ts";
import styles from "./status-dot.module.css";

export type StatusPresence = "Online" | "Idle" | "DoNotDisturb" | "Offline";

const DISC = "M0 5a5 5 0 1 0 10 0a5 5 0 1 0-10 0z";

/** Each presence in a box of 10 by 10: a disc, a crescent, a disc with a bar, a ring. */
const SHAPES: Readonly<Record<StatusPresence, string>> = {
  Online: DISC,
  Idle: "M5.303 0.009A3.75 3.75 0 0 1 0.009 5.303A5 5 0 1 0 5.303 0.009z",
  DoNotDisturb: `${DISC}M2.5 3.75H7.5A1.25 1.25 0 0 1 7.5 6.25H2.5A1.25 1.25 0 0 1 2.5 3.75z`,
  Offline: `${DISC}M2.5 5a2.5 2.5 0 1 0 5 0a2.5 2.5 0 1 0-5 0z`,
};

interface StatusDotProps {
  readonly presence: StatusPresence;
  readonly size: StatusDotSize;
}

/** A person's presence as a small coloured shape; whoever shows it says it in words as well. */
export function StatusDot({ presence, size }: StatusDotProps) {
  const { diameter } = STATUS_DOT_MEASURES[size];
  return (
    <svg
      aria-hidden="true"
      data-presence={presence}
      viewBox="0 0 10 10"
      width={diameter}
      height={diameter}
      className={styles.dot}
    >
      <path fillRule="evenodd" d={SHAPES[presence]} />
    </svg>
  );
}
