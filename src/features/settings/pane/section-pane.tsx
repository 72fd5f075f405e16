/*
 * Wraps a section in a scroll area and puts an empty box under it, whose height comes from the
 * scroll state.
 */
import type { ReactNode } from "react";
import { ScrollArea } from "../../../common/controls/focus/scroll-area.tsx";
import type { SubsectionScroll } from "./use-subsection-scroll.ts";

interface SectionPaneProps {
  readonly scroll: SubsectionScroll;
  readonly children: ReactNode;
  readonly className?: string | undefined;
}

/** The scrolling box in which a section is shown. */
export function SectionPane({ scroll, children, className }: SectionPaneProps) {
  // The room lets a short last part be scrolled up to the top; screen readers skip the box.
  const { scroller, roomBox, room, onScroll } = scroll;
  return (
    <ScrollArea bar="Regular" ref={scroller} onScroll={onScroll} className={className}>
      {children}
      <div ref={roomBox} aria-hidden="true" style={{ height: room }} />
    </ScrollArea>
  );
}
