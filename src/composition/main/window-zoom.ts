import type { AppWindow, Bounds, Size } from "../../desktop-shell/interface.ts";
import { Logger } from "../../shared/log.ts";

const logger = new Logger("composition/main/window-zoom");

/** The main window's least size without a zoom. */
export const LEAST_SIZE: Size = { width: 940, height: 500 };

/** The main window's least size at a zoom, held by the work area of its display. */
export function leastSizeAt(percent: number, area: Size): Size {
  const grown = (length: number, most: number): number => Math.min(Math.round((length * percent) / 100), most);
  return { width: grown(LEAST_SIZE.width, area.width), height: grown(LEAST_SIZE.height, area.height) };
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

const isSameSize = (one: Size, other: Size): boolean => one.width === other.width && one.height === other.height;

/**
 * Follows how a zoom grows the window, and gives the window's bounds as the reader left them: a size that only the zoom
 * asked for is none of theirs.
 */
class GrownWindow {
  #own: Bounds | undefined;
  /** Every size since, as the window may still be on its way to one. */
  #grown: Bounds[] = [];

  ownBounds(now: Bounds): Bounds {
    const grown = this.#grown.find((each) => isSameSize(each, now));
    if (this.#own === undefined || grown === undefined) return now;
    const isMoved = grown.left !== now.left || grown.top !== now.top;
    return isMoved ? { ...now, width: this.#own.width, height: this.#own.height } : this.#own;
  }

  grow(own: Bounds, grown: Bounds | undefined): void {
    if (this.#own !== own) this.#grown = [];
    this.#own = own;
    if (grown !== undefined) this.#grown.push(grown);
  }
}

export interface WindowZoom {
  choose(percent: number): void;
  /** Gives a new window the chosen zoom. Before the first choice it keeps the one that the page had last. */
  apply(window: AppWindow): Promise<void>;
}

/** Holds the main window's zoom: the page's, and with it the window's least size. */
export function windowZoomOf(running: () => AppWindow | undefined): WindowZoom {
  let percent: number | undefined;
  const size = new GrownWindow();
  const apply = async (window: AppWindow): Promise<void> => {
    if (window.destroyed || percent === undefined) return;
    window.setZoomFactor(percent / 100);
    try {
      const [bounds, area] = await Promise.all([window.readBounds(), window.readWorkArea()]);
      const least = leastSizeAt(percent, area);
      window.setLeastSize(least);
      const own = size.ownBounds(bounds);
      const grown = grownBounds(own, least, area);
      size.grow(own, grown);
      const next = grown ?? own;
      if (next !== bounds) window.setBounds(next);
    } catch (error) {
      if (!window.destroyed) logger.warn("the window's least size could not follow the zoom", { percent, error });
    }
  };
  return {
    choose(chosen) {
      percent = chosen;
      const window = running();
      if (window !== undefined) void apply(window);
    },
    apply,
  };
}
