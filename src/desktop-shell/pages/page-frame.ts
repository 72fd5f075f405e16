import type { Bounds } from "../interface.ts";
import { type Edge, edgeAt } from "../windows/window-edges.ts";
import type { BandParts, PageEvent } from "./page-wire.ts";

const CURSORS: Readonly<Record<Edge, string>> = {
  n: "ns-resize",
  s: "ns-resize",
  e: "ew-resize",
  w: "ew-resize",
  ne: "nesw-resize",
  sw: "nesw-resize",
  nw: "nwse-resize",
  se: "nwse-resize",
};

const regionOf = (element: Element): string => getComputedStyle(element).getPropertyValue("app-region");

/** The drag region that an element lies in: the nearest one that says whether it is one decides. */
function bandOf(target: EventTarget | null): Element | undefined {
  for (let element = target; element instanceof Element; element = element.parentElement) {
    const region = regionOf(element);
    if (region === "drag" || region === "no-drag") return region === "drag" ? element : undefined;
  }
  return undefined;
}

/** An element's place in the display's pixels. */
function boundsOf(element: Element): Bounds {
  const { left, top, right, bottom } = element.getBoundingClientRect();
  const [from, to] = [
    { left: Math.floor(left * devicePixelRatio), top: Math.floor(top * devicePixelRatio) },
    { right: Math.ceil(right * devicePixelRatio), bottom: Math.ceil(bottom * devicePixelRatio) },
  ];
  return { ...from, width: to.right - from.left, height: to.bottom - from.top };
}

/** A drag region and what lies in it that isn't one, such as its buttons. */
function partsOf(band: Element): BandParts {
  const others: Bounds[] = [];
  const look = (element: Element): void => {
    if (regionOf(element) === "no-drag") others.push(boundsOf(element));
    else for (const child of element.children) look(child);
  };
  for (const child of band.children) look(child);
  return { band: boundsOf(band), others };
}

const holds = ({ left, top, width, height }: Bounds, x: number, y: number): boolean =>
  x >= left && x < left + width && y >= top && y < top + height;

/** Fills the window's screen place: a maximised window has no edges to drag. */
const fillsScreen = (): boolean => outerWidth >= screen.availWidth && outerHeight >= screen.availHeight;

/**
 * Tells the shell which part of the page moves the window, and shows by the pointer where the window can be sized. The
 * desktop does both: the page hears no press there but a click's.
 */
export function followWindowFrame(resizable: boolean, tell: (event: PageEvent) => void): void {
  const cursor = new CSSStyleSheet();
  let shownEdge: Edge | undefined;
  const showEdge = (edge: Edge | undefined): void => {
    if (edge === shownEdge) return;
    shownEdge = edge;
    if (!document.adoptedStyleSheets.includes(cursor)) document.adoptedStyleSheets.push(cursor);
    cursor.replaceSync(edge === undefined ? "" : `* { cursor: ${CURSORS[edge]} !important; }`);
  };

  let band: Element | undefined;
  let told: BandParts | undefined;
  const tellBand = (): void => {
    const parts = band?.isConnected ? partsOf(band) : undefined;
    if (JSON.stringify(parts) === JSON.stringify(told)) return;
    told = parts;
    tell({ kind: "Band", parts });
  };
  const sizes = new ResizeObserver(tellBand);

  window.addEventListener(
    "pointermove",
    ({ buttons, clientX, clientY, target }) => {
      if (buttons !== 0) return;
      showEdge(
        resizable && !fillsScreen() ? edgeAt(clientX, clientY, { width: innerWidth, height: innerHeight }) : undefined,
      );
      const under = bandOf(target);
      const [x, y] = [clientX * devicePixelRatio, clientY * devicePixelRatio];
      const isTold = told !== undefined && holds(told.band, x, y) && !told.others.some((other) => holds(other, x, y));
      // Something else may have come to lie where the band was.
      if (under === undefined && !isTold) return;
      if (under !== band) {
        band = under;
        sizes.disconnect();
        if (band) sizes.observe(band);
      }
      tellBand();
    },
    true,
  );
  document.addEventListener("pointerleave", () => showEdge(undefined));
  // A click on the band leaves the focus where it is, as one on the system's frame does.
  window.addEventListener("mousedown", (event) => bandOf(event.target) && event.preventDefault(), true);
}
