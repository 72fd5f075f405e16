/*
 * Wraps the messages in a drop target and shows a layer over them while files are dragged there.
 * The isOver state only drives that layer; the files themselves go through the composer ref to the
 * message box.
 */
import { type DragEvent, type ReactNode, type RefObject, useState } from "react";
import { classNames } from "../../../common/controls/class-names.ts";
import { allowFileDrop, stageTransferred } from "../../composer/box-files.ts";
import type { ComposerHandle } from "../../composer/composer.tsx";
import styles from "./file-drop.module.css";

interface FileDropProps {
  readonly composer: RefObject<ComposerHandle | null>;
  readonly className: string | undefined;
  readonly onPress?: (() => void) | undefined;
  readonly children: ReactNode;
}

/** Drag and drop: hands files that are dropped on the messages to the message box below them. */
export function FileDrop({ composer, className, onPress, children }: FileDropProps) {
  const [isOver, setOver] = useState(false);
  const dragged = (event: DragEvent): void => {
    // Has to run first, since the next line reads from the event whether the drag was accepted.
    allowFileDrop(event);
    setOver(event.isDefaultPrevented() && composer.current !== null);
  };
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: by keyboard, files come from the message box's menu.
    <div
      className={classNames(className, isOver && styles.over)}
      onPointerDown={onPress}
      onDragEnter={dragged}
      onDragOver={dragged}
      onDragLeave={({ currentTarget, relatedTarget }) => {
        // Moving between two children also fires a leave event, with relatedTarget still inside.
        // Without this check the layer would flicker; a null relatedTarget counts as having left.
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setOver(false);
      }}
      onDrop={(event) => {
        // A drop is not followed by a leave event, so the layer has to be cleared here.
        setOver(false);
        stageTransferred(event, event.dataTransfer, (files) => composer.current?.addFiles(files));
      }}
    >
      {children}
      {isOver && (
        <div className={styles.layer}>
          <p className={styles.words}>Drop to add to your message</p>
        </div>
      )}
    </div>
  );
}
