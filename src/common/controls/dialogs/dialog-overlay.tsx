import {
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useEffect,
  useEffectEvent,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { classNames } from "../class-names.ts";
import { focusBefore, rememberFocusBefore } from "../focus/focus-memory.ts";
import { watchFocus } from "../focus/watch-focus.ts";
import styles from "./dialog-overlay.module.css";
import { useDialogSlots } from "./dialog-slots.ts";
import { isCoveredDialog, isTopDialog } from "./dialog-stack.ts";
import { keepTabInside, tabStopsOf } from "./tab-stops.ts";

interface DialogOverlayProps {
  /** The dialogue's card; it places itself by its margins. */
  readonly children?: ReactNode;
  readonly label: string;
  /** The id of what is read out with the label as the dialogue opens. */
  readonly describedBy?: string | undefined;
  /** Runs on Escape. */
  readonly onClose?: (() => void) | undefined;
  /** Runs on a press beside the card. */
  readonly onBackdrop?: (() => void) | undefined;
  /** Takes the first focus; without one the overlay itself does. */
  readonly initialFocus?: RefObject<HTMLElement | null> | undefined;
  /** In a field that takes the first focus: all its text selected, or the caret after it. */
  readonly initialCaret?: "All" | "End" | undefined;
  /** Leaves the dimming to the dialogue above. */
  readonly hiddenWhileCovered?: boolean | undefined;
}

/** One open dialogue, a modal one: it covers the window, keeps Tab inside and gives the focus back when it goes. */
export function DialogOverlay({
  children,
  label,
  describedBy,
  onClose,
  onBackdrop,
  initialFocus,
  initialCaret = "All",
  hiddenWhileCovered = false,
}: DialogOverlayProps) {
  const id = useId();
  const { stack, host, open, close } = useDialogSlots();
  const overlay = useRef<HTMLDivElement>(null);
  const pressedBackdrop = useRef(false);
  /** Of what is in here. */
  const lastFocused = useRef<HTMLElement | null>(null);
  // Read while drawing: a menu whose item opened the dialogue is gone once this is in the page.
  const [focusedBefore] = useState(focusBefore);
  const isTop = isTopDialog(stack, id);
  const isCovered = isCoveredDialog(stack, id);
  const listensToEscape = isTop && onClose !== undefined;
  const closeByKey = useEffectEvent(() => onClose?.());

  useLayoutEffect(() => {
    open(id, focusedBefore);
    return () => close(id);
  }, [id, open, close, focusedBefore]);

  useEffect(() => {
    if (!host || !overlay.current) return;
    rememberFocusBefore(overlay.current, focusedBefore);
    giveFirstFocus(initialFocus?.current ?? overlay.current, initialCaret);
  }, [host, initialFocus, initialCaret, focusedBefore]);

  // On top again, and nothing in here has the focus: a button that was disabled for a while could not take it back. What
  // had it may also be gone, or two dialogues opened at once and it never came here.
  const takeFocusBack = useEffectEvent(() => {
    const element = overlay.current;
    if (!element || (element.contains(document.activeElement) && element !== document.activeElement)) return;
    if (element.contains(lastFocused.current)) lastFocused.current?.focus({ preventScroll: true });
    if (!element.contains(document.activeElement)) giveFirstFocus(initialFocus?.current ?? element, initialCaret);
  });
  useEffect(() => {
    if (isTop) takeFocusBack();
  }, [isTop]);

  // What had the focus has gone, as a button does with the changes that it saved: the keyboard goes on beside it.
  useEffect(() => {
    const element = overlay.current;
    if (!host || !element) return;
    const note = ({ target }: FocusEvent): void => {
      if (target !== element) lastFocused.current = target as HTMLElement;
    };
    element.addEventListener("focusin", note);
    const unwatch = watchFocus(element, (left) => {
      if (!element.contains(left)) return;
      element.focus({ preventScroll: true });
      if (element.matches(":focus-visible")) tabStopsOf(left)[0]?.focus();
    });
    return () => {
      element.removeEventListener("focusin", note);
      unwatch();
    };
  }, [host]);

  useEffect(() => {
    if (!listensToEscape) return;
    const pressed = (event: KeyboardEvent): void => {
      // One press closes one dialogue, however long it is held.
      if (event.key !== "Escape" || event.isComposing || event.repeat) return;
      event.preventDefault();
      closeByKey();
    };
    document.addEventListener("keydown", pressed);
    return () => document.removeEventListener("keydown", pressed);
  }, [listensToEscape]);

  if (!host) return null;

  const press = (event: MouseEvent): void => {
    // The second half of a double click on what opened the dialogue is no press beside it.
    pressedBackdrop.current = isPrimaryOnItself(event) && event.detail < 2;
  };
  const release = (event: MouseEvent): void => {
    const pressed = pressedBackdrop.current;
    pressedBackdrop.current = false;
    if (!pressed || !onBackdrop || !isPrimaryOnItself(event)) return;
    event.preventDefault();
    onBackdrop();
  };
  return createPortal(
    <div
      ref={overlay}
      role="dialog"
      aria-modal="true"
      aria-label={label}
      aria-describedby={describedBy}
      tabIndex={-1}
      inert={isCovered}
      className={classNames(styles.overlay, isCovered && hiddenWhileCovered && styles.hidden)}
      onMouseDown={press}
      onMouseUp={release}
      onKeyDown={keepTabInside}
    >
      <div className={styles.dragStrip} />
      {children}
    </div>,
    host,
  );
}

/** The backdrop's scroll bar is not the backdrop. */
const isPrimaryOnItself = ({ button, target, currentTarget, clientX }: MouseEvent): boolean =>
  button === 0 && target === currentTarget && clientX < currentTarget.clientWidth;

/** In a low window a dialogue begins with its title, wherever the button is that Enter presses. */
function giveFirstFocus(target: HTMLElement, caret: "All" | "End"): void {
  target.focus({ preventScroll: true });
  if (!(target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement)) return;
  target.scrollIntoView({ block: "nearest" });
  if (caret === "All") target.select();
  else target.setSelectionRange(target.value.length, target.value.length);
}
