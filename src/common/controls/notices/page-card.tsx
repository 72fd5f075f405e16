import { type ReactNode, useId } from "react";
import styles from "./page-card.module.css";

interface PageCardProps {
  readonly title: string;
  readonly lead: string;
  /** Given, the card is a form. */
  readonly onSubmit?: (() => void) | undefined;
  readonly children?: ReactNode;
}

/** A page that is one card: a title, a sentence, and what the reader has to do. */
export function PageCard({ title, lead, onSubmit, children }: PageCardProps) {
  const id = useId();
  const content = (
    <>
      <h1 id={id} className={styles.title}>
        {title}
      </h1>
      <p className={styles.lead}>{lead}</p>
      {children}
    </>
  );
  return (
    <div className={styles.page}>
      {onSubmit ? (
        <form
          aria-labelledby={id}
          className={styles.card}
          noValidate
          onSubmit={(event) => {
            event.preventDefault();
            onSubmit();
          }}
        >
          {content}
        </form>
      ) : (
        <section aria-labelledby={id} className={styles.card}>
          {content}
        </section>
      )}
    </div>
  );
}

interface StatusPageProps {
  readonly status: string;
  readonly children?: ReactNode;
}

/** A page that says one thing in its middle. */
export function StatusPage({ status, children }: StatusPageProps) {
  return (
    <div className={styles.statusPage}>
      <p role="status" className={styles.status}>
        {status}
      </p>
      {children}
    </div>
  );
}
