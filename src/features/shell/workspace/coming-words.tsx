/*
 * Gives what is typed a message box while a room is on its way to opening. While the opener's
 * coming store holds undefined, nothing is drawn and typing is not claimed; once it holds a value,
 * typing anywhere moves the focus into the box.
 */
import { type ReactNode, useRef } from "react";
import type { RichTextEditorHandle } from "../../../common/controls/editor/rich-text-editor.tsx";
import type { Core } from "../../../common/core/core.ts";
import type { RoomOpener } from "../../../common/core/places/room-opener.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { ComingBox } from "../../composer/coming-box.tsx";
import { useTypingAnywhere } from "../room/use-typing-anywhere.ts";

interface ComingWordsProps {
  readonly core: Core;
  readonly opener: RoomOpener;
}

/** Takes what is typed for a room that is still to open, where no other is open. */
export function ComingWords({ core, opener }: ComingWordsProps): ReactNode {
  const coming = useStore(opener.coming);
  const box = useRef<RichTextEditorHandle>(null);
  useTypingAnywhere(
    () => coming !== undefined,
    () => box.current?.focus(),
  );
  // The ref has no editor until this is drawn, hence the optional call above.
  return coming && <ComingBox ref={box} core={core} coming={coming} onStay={opener.stay} />;
}
