import { memo, useCallback, useRef } from "react";
import { Composer, type ComposerHandle } from "../../composer/composer.tsx";
import { Timeline, type TimelineHandle } from "../../timeline/timeline.tsx";

// A change of the column or the header draws neither of them.
export const SteadyTimeline = memo(Timeline);
export const SteadyComposer = memo(Composer);

/** The handles by which a message list and its message box hand the focus to one another. */
export function useFocusHandOver() {
  const timeline = useRef<TimelineHandle>(null);
  const composer = useRef<ComposerHandle>(null);
  const toComposer = useCallback((written?: string) => {
    if (written === undefined) composer.current?.focus();
    else composer.current?.takeBack(written);
  }, []);
  const toMessages = useCallback(() => timeline.current?.focusNewest(), []);
  const turnPage = useCallback((by: -1 | 1) => timeline.current?.turnPage(by), []);
  return { timeline, composer, toComposer, toMessages, turnPage };
}
