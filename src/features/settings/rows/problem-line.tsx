import styles from "./problem-line.module.css";

/** Says under a setting what went wrong with it. */
export function ProblemLine({ text }: { readonly text: string | undefined }) {
  return (
    text && (
      <p role="alert" className={styles.problem}>
        {text}
      </p>
    )
  );
}
