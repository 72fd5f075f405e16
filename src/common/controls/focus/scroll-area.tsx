import { type ReactNode, type Ref, useEffect, useImperativeHandle, useReducer, useRef } from "react";
import { classNames } from "../class-names.ts";
import { useFocusRingLayer } from "./focus-ring-layer.tsx";
import styles from "./scroll-area.module.css";
import {
  isScrollBarHeld,
  isScrollBarShown,
  nextScrollBarState,
  SCROLL_BAR_AT_REST,
  SCROLL_HOLD_MS,
} from "./scroll-bar-state.ts";

type ScrollBarKind = "Thin" | "Regular" | "ThinSideways";

const BAR_CLASSES: Record<ScrollBarKind, string | undefined> = {
  Thin: styles.thin,
  Regular: styles.regular,
  ThinSideways: styles.thinSideways,
};

interface ScrollAreaProps {
  readonly children?: ReactNode;
  /** With "Thin" the content's last 8 px lie under the bar: content that keeps 8 px free at each side stands even. */
  readonly bar: ScrollBarKind;
  readonly className?: string | undefined;
  /** Added to the box inside the scrolling element that holds the children. */
  readonly contentClassName?: string | undefined;
  /** Receives the scrolling element, for its owner to read and set its place. */
  readonly ref?: Ref<HTMLDivElement> | undefined;
  readonly onScroll?: (() => void) | undefined;
}

/** The page's scrolling box: its bar shows under the pointer and while it scrolls, and it never cuts a focus ring. */
export function ScrollArea({ children, bar, className, contentClassName, ref, onScroll }: ScrollAreaProps) {
  const area = useRef<HTMLDivElement>(null);
  const hold = useRef<ReturnType<typeof setTimeout>>(undefined);
  const [state, send] = useReducer(nextScrollBarState, SCROLL_BAR_AT_REST);
  const { viewport, layer } = useFocusRingLayer();

  useImperativeHandle(ref, () => {
    if (!area.current) throw new Error("the scroll area's element is not drawn");
    return area.current;
  }, []);

  useEffect(() => {
    const element = area.current;
    if (!element) return;
    // Straight on the element: a card drawn into the body from within the area is not the pointer over the area.
    const enter = (): void => send({ kind: "PointerEntered" });
    const leave = (): void => send({ kind: "PointerLeft" });
    element.addEventListener("pointerenter", enter);
    element.addEventListener("pointerleave", leave);
    return () => {
      element.removeEventListener("pointerenter", enter);
      element.removeEventListener("pointerleave", leave);
      clearTimeout(hold.current);
    };
  }, []);

  const scrolled = (): void => {
    // Once the bar is held, the timer alone keeps it: the area is not drawn anew at every scroll event.
    if (!isScrollBarHeld(state)) send({ kind: "Scrolled", at: Date.now() });
    clearTimeout(hold.current);
    hold.current = setTimeout(() => send({ kind: "Elapsed", at: Date.now() }), SCROLL_HOLD_MS);
    onScroll?.();
  };

  const shown = isScrollBarShown(state);
  return (
    <>
      <div
        {...viewport}
        ref={area}
        className={classNames(styles.area, BAR_CLASSES[bar], shown && styles.shown, className)}
        onScroll={scrolled}
        data-bar={shown ? "Shown" : "Hidden"}
        data-bar-hold={isScrollBarHeld(state) ? "Running" : "Idle"}
      >
        <div className={classNames(styles.content, contentClassName)}>{children}</div>
      </div>
      {layer}
    </>
  );
}
