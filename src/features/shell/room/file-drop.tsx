import type { ReactNode, RefObject } from "react";
import { allowFileDrop, stageTransferred } from "../../composer/box-files.ts";
import type { ComposerHandle } from "../../composer/composer.tsx";

interface FileDropProps {
  readonly composer: RefObject<ComposerHandle | null>;
  readonly className: string | undefined;
  readonly children: ReactNode;
}

/** Drag and drop: hands files that are dropped on the messages to the message box below them. */
export function FileDrop({ composer, className, children }: FileDropProps) {
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: by keyboard, files come from the message box's menu.
    <div
      className={className}
      onDragEnter={allowFileDrop}
      onDragOver={allowFileDrop}
      onDrop={(event) => stageTransferred(event, event.dataTransfer, (files) => composer.current?.addFiles(files))}
    >
      {children}
    </div>
  );
}
