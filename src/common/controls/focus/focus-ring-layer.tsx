import { type FocusEvent, type ReactNode, type SyntheticEvent, useCallback, useEffect, useRef, useState } from "react";
import styles from "./focus-ring-layer.module.css";
import { type Box, type OutlineMeasures, ringPlaceOf } from "./ring-place.ts";

const VIEWPORT = "data-focus-ring-viewport";
const LAYERED = "data-ring-layered";

/** What a scrolling element takes so that its focus ring layer hears the focus inside it. */
interface FocusRingViewportProps {
  readonly "data-focus-ring-viewport": "";
  readonly onFocus: (event: SyntheticEvent) => void;
  readonly onBlur: (event: FocusEvent) => void;
  readonly onKeyUp: (event: SyntheticEvent) => void;
}

interface RingedControl {
  readonly control: HTMLElement;
  readonly viewport: HTMLElement;
}

/** Whether the element holds the focus and the page shows it as the keyboard's. */
function isKeyboardFocused(element: Element): boolean {
  return element.isConnected && document.activeElement === element && element.matches(":focus-visible");
}

/** Whether the element draws an outline that lies outside its box, which a scrolling box would cut. */
function hasOutsideOutline(element: Element): boolean {
  const style = getComputedStyle(element);
  return (
    style.outlineStyle !== "none" &&
    Number.parseFloat(style.outlineWidth) > 0 &&
    Number.parseFloat(style.outlineOffset) >= 0
  );
}

function outlineMeasuresOf(control: Element): OutlineMeasures {
  const style = getComputedStyle(control);
  return {
    line: Number.parseFloat(style.outlineWidth) || 0,
    offset: Number.parseFloat(style.outlineOffset) || 0,
    radius: Number.parseFloat(style.borderTopLeftRadius) || 0,
  };
}

/** The part of a scrolling element in which its content is seen: what stays at its top is told by its scroll padding. */
function viewportBoxOf(viewport: Element): Box {
  const box = viewport.getBoundingClientRect();
  const left = box.left + viewport.clientLeft;
  const top = box.top + viewport.clientTop;
  const covered = Number.parseFloat(getComputedStyle(viewport).scrollPaddingTop) || 0;
  return { left, top: top + covered, right: left + viewport.clientWidth, bottom: top + viewport.clientHeight };
}

/** Writes the ring element's place round the control, cut to the viewport. */
function placeRing(ring: HTMLElement, control: Element, viewport: Element): void {
  const place = ringPlaceOf(control.getBoundingClientRect(), outlineMeasuresOf(control), viewportBoxOf(viewport));
  // A transformed ancestor makes fixed placement relative to itself: the ring's offsets count from where it is drawn.
  const drawn = ring.getBoundingClientRect();
  const originLeft = drawn.left - (Number.parseFloat(ring.style.left) || 0);
  const originTop = drawn.top - (Number.parseFloat(ring.style.top) || 0);
  const { clip } = place;
  ring.style.left = `${place.left - originLeft}px`;
  ring.style.top = `${place.top - originTop}px`;
  ring.style.width = `${place.width}px`;
  ring.style.height = `${place.height}px`;
  ring.style.borderRadius = `${place.radius}px`;
  ring.style.clipPath = `inset(${clip.top}px ${clip.right}px ${clip.bottom}px ${clip.left}px)`;
}

/**
 * Draws the ring of the control that holds keyboard focus inside one scrolling element, beside that element, where the
 * scrolling box can't cut it. Put `viewport` on the scrolling element and draw `layer` as its next sibling.
 */
export function useFocusRingLayer(): { readonly viewport: FocusRingViewportProps; readonly layer: ReactNode } {
  const [ringed, setRinged] = useState<RingedControl>();
  const ring = useRef<HTMLDivElement>(null);

  // A key also shows the ring of what the pointer has focused.
  const take = useCallback(({ target, currentTarget }: SyntheticEvent) => {
    if (!(target instanceof HTMLElement) || !(currentTarget instanceof HTMLElement)) return;
    if (target.closest(`[${VIEWPORT}]`) !== currentTarget) return;
    if (isKeyboardFocused(target) && hasOutsideOutline(target)) {
      setRinged((held) => (held?.control === target ? held : { control: target, viewport: currentTarget }));
    }
  }, []);
  const onBlur = useCallback(({ target }: FocusEvent) => {
    setRinged((held) => (held?.control === target ? undefined : held));
  }, []);

  useEffect(() => {
    if (!ringed) return;
    const { control, viewport } = ringed;
    let frame = 0;
    const follow = (): void => {
      if (!isKeyboardFocused(control)) {
        setRinged((held) => (held === ringed ? undefined : held));
        return;
      }
      if (ring.current) placeRing(ring.current, control, viewport);
      frame = requestAnimationFrame(follow);
    };
    control.setAttribute(LAYERED, "");
    follow();
    return () => {
      cancelAnimationFrame(frame);
      control.removeAttribute(LAYERED);
    };
  }, [ringed]);

  return {
    viewport: { [VIEWPORT]: "", onFocus: take, onBlur, onKeyUp: take },
    layer: ringed && <div ref={ring} className={styles.layer} data-focus-ring-layer="" aria-hidden="true" />,
  };
}
