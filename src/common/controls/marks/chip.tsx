import type { ComponentProps, ReactNode } from "react";
import { IconButton } from "../buttons/icon-button.tsx";
import { classNames } from "../class-names.ts";
import styles from "./chip.module.css";

interface ChipProps {
  readonly children: ReactNode;
  /** A small picture before the words. */
  readonly lead?: ReactNode;
  /** Its remove button. */
  readonly end?: ReactNode;
  readonly muted?: boolean | undefined;
}

/** A few words in a frame of their own: a person, a role or a right. */
export function Chip({ children, lead, end, muted = false }: ChipProps) {
  return (
    <span className={classNames(styles.chip, muted && styles.muted)}>
      {lead}
      <span className={styles.words}>{children}</span>
      {end}
    </span>
  );
}

export function ChipRemoveButton(props: Omit<ComponentProps<typeof IconButton>, "icon" | "className">) {
  return <IconButton {...props} icon="X" className={styles.remove} />;
}
