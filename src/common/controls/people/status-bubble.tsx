import type { CustomStatus, OwnStatus } from "../../../shared/core-port/people.ts";
import { classNames } from "../class-names.ts";
import ring from "../focus/focus-ring.module.css";
import { Glyph } from "../glyphs/glyph.tsx";
import { customStatusText } from "./own-status.ts";
import styles from "./status-bubble.module.css";

/** What a status bubble shows: a person's status, a draft of the reader's, or the reader's own to press. */
export type BubbleContent =
  | { readonly kind: "Theirs" | "Preview"; readonly custom: CustomStatus | undefined }
  | { readonly kind: "Own"; readonly custom: CustomStatus | undefined; readonly onSetStatus: () => void };

/** Stands where the reader has set no status yet. */
export const ASK = "Just finished reading...";

/** The bubble on the reader's own card. Where they may set no status, it only shows the one they have. */
export function ownBubbleOf(
  own: Pick<OwnStatus, "canSetCustomStatus" | "customStatus"> | undefined,
  onSetStatus: () => void,
): BubbleContent {
  const custom = own?.customStatus;
  return own?.canSetCustomStatus ? { kind: "Own", custom, onSetStatus } : { kind: "Theirs", custom };
}

interface StatusBubbleProps {
  readonly content: BubbleContent;
  /** The reader's own is not in the Tab order: another control does the same. */
  readonly pointerOnly?: boolean | undefined;
}

/** A person's own words, beside their face as if they said them. Nobody's silence is drawn but the reader's. */
export function StatusBubble({ content, pointerOnly = false }: StatusBubbleProps) {
  const line = content.custom && customStatusText(content.custom);
  if (content.kind === "Own") {
    return (
      <button
        type="button"
        tabIndex={pointerOnly ? -1 : undefined}
        aria-label={line ?? ASK}
        aria-description="Set Custom Status"
        onClick={() => content.onSetStatus()}
        className={classNames(styles.bubble, styles.pressed, ring.ring)}
      >
        <BubbleLine line={line} />
      </button>
    );
  }
  if (content.kind === "Theirs" && line === undefined) return null;
  return (
    <div className={styles.bubble}>
      <BubbleLine line={line} />
    </div>
  );
}

function BubbleLine({ line }: { readonly line: string | undefined }) {
  if (line !== undefined) return <span className={styles.line}>{line}</span>;
  return (
    <span className={classNames(styles.line, styles.ask)}>
      <Glyph name="PlusCircle" className={styles.plus} />
      {ASK}
    </span>
  );
}
