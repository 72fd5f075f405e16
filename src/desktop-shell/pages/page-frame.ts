import type { Edge, PageEvent } from "./page-wire.ts";

/** How far from the window's edge a press sizes it, and how much of an edge belongs to the corner. */
const EDGE = 4;
const CORNER = 12;
/** A press on the band becomes a drag once the pointer has moved this far. */
const DRAG_STARTS = 4;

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

/** Whether the pressed element lies in a drag region: the nearest element that says so decides. */
function isBand(target: EventTarget | null): boolean {
  for (let element = target as Element | null; element instanceof Element; element = element.parentElement) {
    const region = getComputedStyle(element).getPropertyValue("app-region");
    if (region === "drag" || region === "no-drag") return region === "drag";
  }
  return false;
}

function edgeAt(x: number, y: number): Edge | undefined {
  const { innerWidth: width, innerHeight: height } = window;
  const near = (distance: number, reach: number): boolean => distance >= 0 && distance < reach;
  const atEdge = [x, y, width - 1 - x, height - 1 - y].some((distance) => near(distance, EDGE));
  if (!atEdge) return undefined;
  const vertical = near(y, CORNER) ? "n" : near(height - 1 - y, CORNER) ? "s" : "";
  const horizontal = near(x, CORNER) ? "w" : near(width - 1 - x, CORNER) ? "e" : "";
  return `${vertical}${horizontal}` as Edge;
}

const windowBounds = () => ({ left: screenX, top: screenY, width: outerWidth, height: outerHeight });

/** Fills the window's screen place: a maximised window has no edges to drag. */
const fillsScreen = (): boolean => outerWidth >= screen.availWidth && outerHeight >= screen.availHeight;

/** Lets the reader move the window by its band and size it by its edges, as a frame of the system's would. */
export function followWindowFrame(resizable: boolean, tell: (event: PageEvent) => void): void {
  const cursor = new CSSStyleSheet();
  let shownEdge: Edge | undefined;
  const showEdge = (edge: Edge | undefined): void => {
    if (edge === shownEdge) return;
    shownEdge = edge;
    if (!document.adoptedStyleSheets.includes(cursor)) document.adoptedStyleSheets.push(cursor);
    cursor.replaceSync(edge === undefined ? "" : `* { cursor: ${CURSORS[edge]} !important; }`);
  };

  /** What the pressed pointer does; none while it isn't pressed on the frame. */
  let press: { readonly edge?: Edge; fromLeft: number; fromTop: number; moving: boolean } | undefined;
  let place: { x: number; y: number } | undefined;

  const edgeOf = (event: MouseEvent): Edge | undefined =>
    resizable && !fillsScreen() ? edgeAt(event.clientX, event.clientY) : undefined;
  const takeOver = (event: Event): void => {
    event.preventDefault();
    event.stopImmediatePropagation();
  };

  window.addEventListener(
    "pointerdown",
    (event) => {
      if (event.button !== 0) return;
      const edge = edgeOf(event);
      if (edge === undefined && !isBand(event.target)) return;
      press = {
        ...(edge ? { edge } : {}),
        fromLeft: event.screenX - screenX,
        fromTop: event.screenY - screenY,
        moving: false,
      };
      (event.target as Element).setPointerCapture(event.pointerId);
      if (edge === undefined) return;
      tell({ kind: "EdgeDrag", edge, phase: "Start", window: windowBounds(), x: event.screenX, y: event.screenY });
      takeOver(event);
    },
    true,
  );
  // A press on the frame leaves the focus where it is, as one on the system's frame does.
  window.addEventListener("mousedown", (event) => press !== undefined && event.preventDefault(), true);

  const follow = (): void => {
    if (press === undefined || place === undefined) return;
    const { x, y } = place;
    place = undefined;
    if (press.edge !== undefined) tell({ kind: "EdgeDrag", edge: press.edge, phase: "Move", x, y });
    else moveTo(x - press.fromLeft, y - press.fromTop);
  };
  window.addEventListener(
    "pointermove",
    (event) => {
      if (press === undefined) {
        if (event.buttons === 0) showEdge(edgeOf(event));
        return;
      }
      if (press.edge === undefined && !press.moving) {
        const movedBy = Math.hypot(event.screenX - screenX - press.fromLeft, event.screenY - screenY - press.fromTop);
        if (movedBy < DRAG_STARTS) return;
        press.moving = true;
        if (fillsScreen()) {
          // The window comes back to its own size under the pointer, at the same share of its width.
          const share = press.fromLeft / outerWidth;
          tell({ kind: "BandDragOfMaximised" });
          const restored = press;
          window.addEventListener("resize", () => (restored.fromLeft = Math.round(share * outerWidth)), { once: true });
        }
      }
      if (place === undefined) requestAnimationFrame(follow);
      place = { x: event.screenX, y: event.screenY };
      takeOver(event);
    },
    true,
  );
  const release = (): void => {
    follow();
    press = undefined;
    place = undefined;
  };
  window.addEventListener("pointerup", release, true);
  window.addEventListener("pointercancel", release, true);
  document.addEventListener("pointerleave", () => press === undefined && showEdge(undefined));
  window.addEventListener("dblclick", (event) => {
    if (event.button === 0 && edgeOf(event) === undefined && isBand(event.target)) tell({ kind: "BandDoubleClick" });
  });
}
