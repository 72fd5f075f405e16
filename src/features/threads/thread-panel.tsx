import type { ReactNode } from "react";
import { PanelHeading } from "../../common/controls/panels/panel-heading.tsx";
import styles from "./thread-panel.module.css";

interface ThreadPanelProps {
  readonly title: string;
  readonly onClose: () => void;
  /** The thread's message list and message box. */
  readonly children?: ReactNode;
}

/** The frame of an open thread. */
export function ThreadPanel({ title, onClose, children }: ThreadPanelProps) {
  return (
    <aside aria-label="Thread" className={styles.panel}>
      <PanelHeading glyph="Spool" title={title} tooltip={title} onClose={onClose} />
      {children}
    </aside>
  );
}
