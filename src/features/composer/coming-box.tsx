/*
 * Stands in for the message box while another room opens, and also once that opening has failed.
 * The words live in a store of the coming room, not in this component, so they do not hang on its
 * life. Paste and drop are caught in the capture phase, on the way down to the field, so that the
 * outer element deals with files first and answers them with a toast. One sentence about the
 * opening serves twice: as the visible status and as the description that goes to the early box.
 */
import type { ClipboardEvent, DragEvent, RefObject } from "react";
import { classNames } from "../../common/controls/class-names.ts";
import type { RichTextEditorHandle } from "../../common/controls/editor/rich-text-editor.tsx";
import ring from "../../common/controls/focus/focus-ring.module.css";
import { ELLIPSIS } from "../../common/controls/progress-lines.ts";
import { type ShowToast, useToast } from "../../common/controls/toasts/use-toast.ts";
import { useEscapeCloses } from "../../common/controls/use-escape-closes.ts";
import type { Core } from "../../common/core/core.ts";
import type { ComingRoom } from "../../common/core/places/room-opener.ts";
import { FOR_COMING } from "../../common/core/reader-input.ts";
import { useStore } from "../../common/core/use-store.ts";
import { allowFileDrop, stageTransferred } from "./box-files.ts";
import styles from "./coming-box.module.css";
import { EarlyBox } from "./early-box.tsx";

/** For files that come while the reader waits for another room: the one that they leave must not get them. */
export const refuseFiles = (toast: ShowToast): void =>
  toast({ kind: "Result", text: "Files can be added once the conversation is open." });

interface ComingBoxProps {
  readonly core: Core;
  readonly coming: ComingRoom;
  /** The reader goes on where they are. */
  readonly onStay: () => void;
  readonly ref: RefObject<RichTextEditorHandle | null>;
}

/** Takes what is written for a room that is still to open, over the message box of the one that the reader leaves. */
export function ComingBox({ core, coming, onStay, ref }: ComingBoxProps) {
  // The fallback is for the sentence alone: the early box is handed `coming.address` as it is, so
  // it can still tell that no address is known.
  const { address = "the conversation" } = coming;
  const state = useStore(coming.hasFailed) ? `Could not open ${address}.` : `Opening ${address}${ELLIPSIS}`;
  // Any character counts here, a blank too, since the words are compared untrimmed.
  const isWritten = useStore(coming.words) !== "";
  const toast = useToast();
  useEscapeCloses(onStay);
  // The callback drops the files that it would be given and shows the toast in their place.
  const refuse = (event: ClipboardEvent | DragEvent, transfer: DataTransfer): void =>
    stageTransferred(event, transfer, () => refuseFiles(toast));
  return (
    <div
      {...{ [FOR_COMING]: "" }}
      className={classNames(styles.box, isWritten && styles.written)}
      onPasteCapture={(event) => refuse(event, event.clipboardData)}
      onDragEnterCapture={allowFileDrop}
      onDragOverCapture={allowFileDrop}
      onDropCapture={(event) => refuse(event, event.dataTransfer)}
    >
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
