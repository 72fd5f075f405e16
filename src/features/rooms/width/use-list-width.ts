/*
 * Holds the channel list's width and the handlers of the handle that resizes it. The width shown
 * is the drag's while one runs, otherwise the stored setting, otherwise the one remembered in
 * localStorage. Moves change only local state; releasing the pointer or double-clicking writes the
 * setting.
 */
import { type PointerEvent, useEffect, useState } from "react";
import type { Core } from "../../../common/core/core.ts";
import { useStore } from "../../../common/core/use-store.ts";
import type { SettingValue } from "../../../shared/core-port/settings.ts";
import { Logger } from "../../../shared/log.ts";

const logger = new Logger("features/rooms/width/use-list-width");

/** The channel list's widths, in pixels. */
export const LIST_WIDTHS = { Sidebar: 336, SidebarMin: 240, SidebarMax: 420 } as const;

/**
 * startX and startWidth stay fixed for the whole drag; only width follows the pointer.
 */
interface Drag {
  readonly startX: number;
  readonly startWidth: number;
  readonly width: number;
}

/** What the handle shows and does. */
export interface WidthHandleState {
  readonly dragging: boolean;
  readonly width: number;
  readonly onPointerDown: (event: PointerEvent) => void;
  readonly onPointerMove: (event: PointerEvent) => void;
  readonly onPointerUp: (event: PointerEvent) => void;
  readonly onPointerCancel: () => void;
  readonly onDoubleClick: () => void;
}

/**
 * Limits a width to 240 to 420: 200 becomes 240, and 500 becomes 420.
 */
const held = (width: number): number => Math.min(Math.max(width, LIST_WIDTHS.SidebarMin), LIST_WIDTHS.SidebarMax);

/**
 * With no entry under this key, Number(null) is 0 and lastWidth falls back to 336; text that isn't
 * a number gives NaN and does the same.
 */
const LAST_WIDTH = "channel list width";

/** The width as it was last. A start draws the list with it: it must not jump once the core has told the reader's. */
const lastWidth = (): number => held(Number(localStorage.getItem(LAST_WIDTH)) || LIST_WIDTHS.Sidebar);

function widthOf(stored: SettingValue<"channelListWidth"> | undefined, last: number): number {
  if (stored === undefined) return last;
  return stored === "Default" ? LIST_WIDTHS.Sidebar : held(stored);
}

/** The channel list's width, and the drag that changes it. Only a finished drag is kept. */
export function useListWidth(core: Pick<Core, "setting" | "setSetting">): {
  readonly width: number;
  readonly handle: WidthHandleState;
} {
  const stored = useStore(core.setting("channelListWidth"));
  // Read once, on the first drawing, so the effect's later writes don't change it.
  const [last] = useState(lastWidth);
  const told = widthOf(stored, last);
  useEffect(() => localStorage.setItem(LAST_WIDTH, `${told}`), [told]);
  const [drag, setDrag] = useState<Drag>();
  const width = drag?.width ?? told;

  const keep = (next: SettingValue<"channelListWidth">): void => {
    core
      .setSetting("channelListWidth", next)
      .catch((error) => logger.warn("the channel list's width could not be kept", { width: next, error }));
  };
  // Measured from the start, not from the last move, so overshoot doesn't add up: from 336 at x
  // 300, x 500 gives 420 and going back to x 350 gives 386.
  const draggedTo = ({ startWidth, startX }: Drag, { clientX }: PointerEvent): number =>
    held(startWidth + clientX - startX);

  return {
    width,
    handle: {
      dragging: drag !== undefined,
      width,
      onPointerDown: (event) => {
        // Capture keeps the moves and the release coming to the handle when the pointer slips off
        // it.
        event.currentTarget.setPointerCapture(event.pointerId);
        setDrag({ startX: event.clientX, startWidth: width, width });
      },
      onPointerMove: (event) => {
        if (drag) setDrag({ ...drag, width: draggedTo(drag, event) });
      },
      onPointerUp: (event) => {
        if (!drag) return;
        const next = draggedTo(drag, event);
        setDrag(undefined);
        // A press that ends at its starting width writes nothing, so a plain click doesn't turn
        // "Default" into a number.
        if (next !== drag.startWidth) keep(next);
      },
      onPointerCancel: () => setDrag(undefined),
      onDoubleClick: () => {
        setDrag(undefined);
        keep("Default");
      },
    },
  };
}
