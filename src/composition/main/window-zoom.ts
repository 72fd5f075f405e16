import type { AppWindow, Bounds, Size } from "../../desktop-shell/interface.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("composition/main/window-zoom");

export const UNZOOMED = 100;
export const UNZOOMED_MINIMUM: Size = { width: 940, height: 500 };

/** The main window's least size at a zoom, held by the work area of its display. */
export function leastSizeAt(percent: number, area: Size): Size {
  const grown = (length: number, most: number): number => Math.min(Math.round((length * percent) / 100), most);
  return { width: grown(UNZOOMED_MINIMUM.width, area.width), height: grown(UNZOOMED_MINIMUM.height, area.height) };
}

/** Where a span of this length starts so that it stays in the area, at its start when it is longer. */
const insideOf = (from: number, length: number, areaFrom: number, areaLength: number): number =>
  Math.max(areaFrom, Math.min(from, areaFrom + areaLength - length));

/** The window's bounds once it has grown to the least size within the work area; none when it is large enough. */
export function grownBounds(bounds: Bounds, least: Size, area: Bounds): Bounds | undefined {
  if (bounds.width >= least.width && bounds.height >= least.height) return undefined;
  const width = Math.max(bounds.width, least.width);
  const height = Math.max(bounds.height, least.height);
  return {
    left: insideOf(bounds.left, width, area.left, area.width),
    top: insideOf(bounds.top, height, area.top, area.height),
    width,
    height,
  };
}

export interface WindowZoom {
  /** The percent in force. */
  current(): number;
  choose(percent: number): void;
  apply(window: AppWindow): Promise<void>;
}

/** Holds the main window's zoom: the page's, and with it the window's least size. */
export function windowZoomOf(
  running: () => AppWindow | undefined,
  workAreaOf: (bounds: Bounds) => Promise<Bounds>,
): WindowZoom {
  let percent = UNZOOMED;
  const apply = async (window: AppWindow): Promise<void> => {
    if (window.destroyed) return;
    window.setZoomFactor(percent / 100);
    try {
      const bounds = await window.readBounds();
      const area = await workAreaOf(bounds);
      const least = leastSizeAt(percent, area);
      window.setLeastSize(least);
      const grown = grownBounds(bounds, least, area);
      if (grown !== undefined) window.setBounds(grown);
    } catch (error) {
      if (!window.destroyed) logger.warn("the window's least size could not follow the zoom", { percent, error });
    }
  };
  return {
    current: () => percent,
    choose(chosen) {
      percent = chosen;
      const window = running();
      if (window !== undefined) void apply(window);
    },
    apply,
  };
}
