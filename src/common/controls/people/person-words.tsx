import type { ReactNode } from "react";
import type { PersonFace } from "../../../shared/core-port/people.ts";
import { classNames } from "../class-names.ts";
import styles from "./person-words.module.css";

interface PersonWordsProps {
  readonly person: Pick<PersonFace, "displayName" | "userId">;
  /** The name is the title of what it stands on. */
  readonly isTitle?: boolean;
  /** More lines under the two. */
  readonly children?: ReactNode;
}

/** A person's name over their user ID, beside their face. */
export function PersonWords({ person: { displayName, userId }, isTitle = false, children }: PersonWordsProps) {
  return (
    <div className={styles.words}>
      <div className={classNames(styles.name, isTitle && styles.title)}>{displayName}</div>
      <div className={styles.id}>{userId}</div>
      {children}
    </div>
  );
}
