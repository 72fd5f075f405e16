import { classNames } from "../class-names.ts";
import styles from "./state-line.module.css";

interface StateLineProps {
  readonly kind: "Status" | "Problem";
  readonly text: string;
  readonly className?: string | undefined;
}

/** Says over a list, or in its place, how its reading goes. */
export function StateLine({ kind, text, className }: StateLineProps) {
  const isProblem = kind === "Problem";
  return (
    <p
      role={isProblem ? "alert" : "status"}
      className={classNames(styles.line, isProblem && styles.problem, className)}
    >
      {text}
    </p>
  );
}
