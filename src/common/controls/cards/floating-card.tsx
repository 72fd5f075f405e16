import {
  type AriaRole,
  type KeyboardEventHandler,
  type MouseEventHandler,
  type ReactNode,
  type RefObject,
  use,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { classNames } from "../class-names.ts";
import { SlotsContext } from "../dialogs/dialog-slots.ts";
import { focusBefore, giveFocusBack, rememberFocusBefore } from "../focus/focus-memory.ts";
import { watchFocus } from "../focus/watch-focus.ts";
import styles from "./card-face.module.css";
import { type CardAnchor, clientSize, keepInside, movedAnchor, placeCard } from "./placing.ts";

/** Marks every floating card: a press inside any of them closes none. */
export const CARD_ATTRIBUTE = "data-floating-card";

interface FloatingCardProps {
  /** The element's id, for a control that names the card as its own. */
  readonly id?: string | undefined;
  readonly anchor: CardAnchor;
  readonly role: AriaRole;
  readonly label: string;
  /** Asks the owner to close the card: only the owner takes it away. */
  readonly onClose: () => void;
  readonly onKeyDown?: KeyboardEventHandler<HTMLDivElement> | undefined;
  readonly onMouseDown?: MouseEventHandler<HTMLDivElement> | undefined;
  readonly className?: string | undefined;
  readonly width?: number | undefined;
  /** The element that opened the card; presses on it are its own to answer. */
  readonly opener?: RefObject<Element | null> | undefined;
  /** The lit one of the card's items, while the focus stays on the card. */
  readonly activeDescendant?: string | undefined;
  /** Of a list of options: whether several can be chosen. */
  readonly multiselectable?: boolean | undefined;
  readonly children?: ReactNode;
}

const closesOfOpen = new Set<() => void>();

/** Closes whatever cards are open, as a press beside them does: for a card that a key opens. */
export function closeOpenCards(): void {
  for (const close of closesOfOpen) close();
}

const isNowhere = (focused: Element | null): boolean => !focused || focused === document.body;

/**
 * A card over the page, placed by its anchor. It takes the focus when it opens and gives it back when it goes,
 * unless the focus has moved on; keys belong to the owner. React hands the card's events to the components round its
 * owner: their handlers must test that the event's target lies inside their own element.
 */
export function FloatingCard({
  id,
  anchor,
  role,
  label,
  onClose,
  onKeyDown,
  onMouseDown,
  className,
  width,
  opener,
  activeDescendant,
  multiselectable,
  children,
}: FloatingCardProps) {
  const card = useRef<HTMLDivElement>(null);
  const close = useEffectEvent(onClose);
  // Read while drawing: once the card is in the page, a field inside it may have taken the focus already.
  const [focusedBefore] = useState(focusBefore);

  // By its value: owners write the anchor anew at every drawing, and the card keeps its place meanwhile.
  const place = JSON.stringify(anchor);
  const openerBefore = useRef<DOMRect>(undefined);
  const put = useEffectEvent(() => {
    const element = card.current;
    if (!element) return;
    // The card stays where it is once its opener has gone.
    const openerNow = opener?.current?.isConnected ? opener.current.getBoundingClientRect() : openerBefore.current;
    openerBefore.current ??= openerNow;
    const byX = (openerNow?.x ?? 0) - (openerBefore.current?.x ?? 0);
    const byY = (openerNow?.y ?? 0) - (openerBefore.current?.y ?? 0);
    // Back at the corner first: the place of the last anchor would narrow the card that is measured.
    element.style.left = "0";
    element.style.top = "0";
    const { left, top } = placeCard(movedAnchor(anchor, byX, byY), element.getBoundingClientRect(), clientSize());
    element.style.left = `${left}px`;
    element.style.top = `${top}px`;
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies(place): another anchor is another place for the card.
  useLayoutEffect(() => {
    openerBefore.current = undefined;
    put();
  }, [place]);
  useEffect(() => {
    const element = card.current;
    if (!element) return;
    // What comes late makes a card larger: it keeps its place for as long as it fits there.
    const grown = new ResizeObserver(() => {
      const { left, top } = keepInside(element.getBoundingClientRect(), clientSize());
      element.style.left = `${left}px`;
      element.style.top = `${top}px`;
    });
    grown.observe(element);
    return () => grown.disconnect();
  }, []);
  useEffect(() => {
    // A window of another size keeps the card inside, and at the control that opened it once that has its new place.
    const resize = (): void => void requestAnimationFrame(() => put());
    window.addEventListener("resize", resize);
    return () => window.removeEventListener("resize", resize);
  }, []);

  // A dialogue that opens meanwhile, by a shortcut for instance, would lie under the card.
  const dialogs = use(SlotsContext)?.stack.length ?? 0;
  const dialogsBefore = useRef(dialogs);
  useEffect(() => {
    if (dialogs > dialogsBefore.current) close();
    dialogsBefore.current = dialogs;
  }, [dialogs]);

  useEffect(() => {
    const element = card.current;
    if (!element) return;
    rememberFocusBefore(element, focusedBefore);
    const takeFocus = (): void => element.focus({ preventScroll: true });
    if (!element.contains(document.activeElement)) takeFocus();
    // What had the focus in the card may go away under the reader: the keys are still the card's.
    const unwatch = watchFocus(element, takeFocus);

    const press = ({ target }: Event): void => {
      const isKept =
        target instanceof Element && (target.closest(`[${CARD_ATTRIBUTE}]`) || opener?.current?.contains(target));
      if (!isKept) close();
    };
    const closeByKey = (): void => close();
    document.addEventListener("pointerdown", press, true);
    closesOfOpen.add(closeByKey);
    return () => {
      unwatch();
      document.removeEventListener("pointerdown", press, true);
      closesOfOpen.delete(closeByKey);
      if (isNowhere(document.activeElement)) giveFocusBack(focusedBefore, { preventScroll: true });
    };
  }, [opener, focusedBefore]);

  return createPortal(
    // biome-ignore lint/a11y/noStaticElementInteractions: the role comes from the owner.
    // biome-ignore lint/a11y/useAriaPropsSupportedByRole: the same.
    <div
      ref={card}
      id={id}
      role={role}
      aria-label={label}
      aria-activedescendant={activeDescendant}
      aria-multiselectable={multiselectable || undefined}
      tabIndex={-1}
      className={classNames(styles.face, styles.floating, className)}
      style={{ width }}
      onKeyDown={onKeyDown}
      onMouseDown={onMouseDown}
      {...{ [CARD_ATTRIBUTE]: "" }}
    >
      {children}
    </div>,
    document.body,
  );
}
