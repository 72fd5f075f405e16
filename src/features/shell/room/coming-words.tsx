import { type ReactNode, useLayoutEffect, useRef } from "react";
import type { RichTextEditorHandle } from "../../../common/controls/editor/rich-text-editor.tsx";
import { giveFocusBack } from "../../../common/controls/focus/focus-memory.ts";
import type { Core } from "../../../common/core/core.ts";
import type { ComingRoom, RoomOpener } from "../../../common/core/places/room-opener.ts";
import { TEXT_BOX } from "../../../common/core/reader-input.ts";
import { useStore } from "../../../common/core/use-store.ts";
import { ComingBox } from "../../composer/coming-box.tsx";
import { CaughtFocus } from "./caught-focus.tsx";
import { useTypingAnywhere } from "./use-typing-anywhere.ts";

interface ComingWordsProps {
  readonly core: Core;
  readonly opener: RoomOpener;
}

/**
 * Takes what is typed for a room that is still to open, whatever shows meanwhile. It lies at the bottom of what is round it, and
 * has the keyboard of whoever has just written there, be it in an edit: they would go on in the room that they leave.
 */
export function ComingWords({ core, opener }: ComingWordsProps): ReactNode {
  const coming = useStore(opener.coming);
  const box = useRef<RichTextEditorHandle>(null);
  const focus = (): void => box.current?.focus();
  useTypingAnywhere(() => coming !== undefined, focus);
  const before = useRef<ComingRoom>(undefined);
  useLayoutEffect(() => {
    const left = before.current;
    before.current = coming;
    // Whoever stays writes on in the very box where they were, be it that of a thread.
    const isStaying = !coming && left !== undefined && left === opener.stayedFrom;
    if (isStaying && document.activeElement === document.body) giveFocusBack(left.askedFrom);
  }, [coming, opener]);
  if (!coming) return null;
  return (
    <>
      <ComingBox ref={box} core={core} coming={coming} onStay={opener.stay} />
      <CaughtFocus onLost={focus} takesFrom={`[inert] *, ${TEXT_BOX}`} />
    </>
  );
}
