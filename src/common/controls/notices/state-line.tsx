import { classNames } from "../class-names.ts";
import styles from "./state-line.module.css";

interface StateLineProps {
  readonly kind: "Status" | "Problem";
  readonly text: string;
}

/** Says over a list, or in its place, how its reading goes. */
export function StateLine({ kind, text }: StateLineProps) {
  const isProblem = kind === "Problem";
  return (
    <p role={isProblem ? "alert" : "status"} className={classNames(styles.line, isProblem && styles.problem)}>
      {text}
    </p>
  );
}
