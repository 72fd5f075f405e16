import { classNames } from "../../common/controls/class-names.ts";
import styles from "./inbox-card.module.css";

interface StateLineProps {
  readonly kind: "Status" | "Problem";
  readonly text: string;
}

/** Says in place of a list, or under it, how its reading goes. */
export function StateLine({ kind, text }: StateLineProps) {
  const isProblem = kind === "Problem";
  return (
    <p role={isProblem ? "alert" : "status"} className={classNames(styles.state, isProblem && styles.problem)}>
      {text}
    </p>
  );
}
