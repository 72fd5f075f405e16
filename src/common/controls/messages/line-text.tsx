import type { ReactNode } from "react";
import type { MessageLine } from "../../../shared/core-port/messages.ts";
import { classNames } from "../class-names.ts";
import styles from "./line-text.module.css";

/** Stands for the text of a message that is only a file. */
export const ATTACHMENT_HINT = "Click to see attachment";

interface LineTextProps {
  readonly line: Pick<MessageLine, "preview" | "isEmote" | "media">;
  readonly flow: "OneLine" | "Wrapping";
  /** Drawn in place of the line's own text. */
  readonly children?: ReactNode;
}

/** The text of a message line; nothing where it has neither text nor a file. */
export function LineText({ line, flow, children = line.preview }: LineTextProps) {
  if (children) {
    return (
      <p className={classNames(flow === "OneLine" ? styles.oneLine : styles.wrapping, line.isEmote && styles.emote)}>
        {children}
      </p>
    );
  }
  return line.media && <p className={styles.hint}>{ATTACHMENT_HINT}</p>;
}
