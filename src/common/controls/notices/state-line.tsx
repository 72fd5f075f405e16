import { classNames } from "../class-names.ts";
import styles from "./state-line.module.css";

interface StateLineProps {
  /** A loading's line waits a moment: what is there sooner than that comes without a flicker. */
  readonly kind: "Loading" | "Status" | "Problem";
  readonly text: string;
}

/** Says over a list, or in its place, how its reading goes. */
export function StateLine({ kind, text }: StateLineProps) {
  const isProblem = kind === "Problem";
  return (
    <p
      role={isProblem ? "alert" : "status"}
      data-unread={kind === "Loading" || undefined}
      className={classNames(styles.line, isProblem && styles.problem, kind === "Loading" && styles.loading)}
    >
      {text}
    </p>
  );
}
