import { type RefObject, useEffect } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import type { RichTextEditorHandle } from "../../common/controls/editor/rich-text-editor.tsx";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { ELLIPSIS } from "../../common/controls/progress-lines.ts";
import { useEscapeCloses } from "../../common/controls/use-escape-closes.ts";
import type { Core } from "../../common/core/core.ts";
import type { ComingRoom } from "../../common/core/places/room-opener.ts";
import { FOR_COMING } from "../../common/core/reader-input.ts";
import { useStore } from "../../common/core/use-store.ts";
import styles from "./coming-box.module.css";
import { EarlyBox } from "./early-box.tsx";

interface ComingBoxProps {
  readonly core: Core;
  readonly coming: ComingRoom;
  /** The reader goes on where they are. */
  readonly onStay: () => void;
  readonly ref: RefObject<RichTextEditorHandle | null>;
}

/** Takes what is written for a room that is still to open, over the message box of the one that the reader leaves. */
export function ComingBox({ core, coming, onStay, ref }: ComingBoxProps) {
  const { address = "the conversation" } = coming;
  const state = useStore(coming.hasFailed) ? `Could not open ${address}.` : `Opening ${address}${ELLIPSIS}`;
  useEffect(() => {
    // Whoever has just written in the room, be it in an edit, would go on there. Others may have been led away from such a box.
    const hasWords = coming.words.snapshot() !== "";
    if (hasWords || document.activeElement?.closest("[inert], [contenteditable]")) ref.current?.focus();
  }, [ref, coming]);
  useEscapeCloses(onStay);
  return (
    <div {...{ [FOR_COMING]: "" }} className={styles.box}>
      <EarlyBox ref={ref} core={core} address={coming.address} words={coming.words} description={state}>
        <div className={styles.line}>
          <span role="status" className={styles.state}>
            {state}
          </span>
          <button type="button" className={classNames(styles.stay, ring.ring)} onClick={onStay}>
            Stay Here
          </button>
        </div>
      </EarlyBox>
    </div>
  );
}
