import type { ReactNode } from "react";
import { IconButton } from "../../common/controls/buttons/icon-button.tsx";

interface ThreadPanelProps {
  readonly title: string;
  readonly onClose: () => void;
  /** The thread's message list and message box. */
  readonly children?: ReactNode;
}

/** Stands in for the frame of an open thread. */
export function ThreadPanel({ title, onClose, children }: ThreadPanelProps) {
  return (
    <aside aria-label="Thread">
      <h2>{title}</h2>
      <IconButton label="Close" icon="XRegular" onClick={onClose} />
      {children}
    </aside>
  );
}
