import {
  cloneElement,
  type FocusEvent,
  type PointerEvent,
  type ReactElement,
  type ReactNode,
  useCallback,
  useEffect,
  useId,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import { createPortal } from "react-dom";
import { classNames } from "../class-names.ts";
import { clientSize, placeTooltip, type TooltipPlacement } from "./placing.ts";
import styles from "./tooltip.module.css";
import { followPointer } from "./use-pointed.ts";

/** How long the pointer rests on a control before its tooltip shows. */
const HOVER_DELAY_MS = 400;

interface TooltipWords {
  readonly text: string;
  /** A picture before the words, such as a reaction's emoji. */
  readonly lead?: ReactNode;
  readonly placement: TooltipPlacement;
}

/** What a control takes, and puts on its element, so that a tooltip can stand by it. */
interface DescribedControlProps {
  readonly "aria-describedby"?: string | undefined;
  readonly onPointerEnter?: ((event: PointerEvent<never>) => void) | undefined;
  readonly onPointerMove?: ((event: PointerEvent<never>) => void) | undefined;
  readonly onPointerLeave?: ((event: PointerEvent<never>) => void) | undefined;
  readonly onFocus?: ((event: FocusEvent<never>) => void) | undefined;
  readonly onBlur?: ((event: FocusEvent<never>) => void) | undefined;
}

interface TooltipProps extends TooltipWords {
  /** The one control that the tooltip describes. */
  // biome-ignore lint/suspicious/noExplicitAny: any control will do that puts the described props on its element.
  readonly children: ReactElement<any>;
  /** The control's own description has the words: what comes to it with the focus is said twice. */
  readonly isDescribed?: boolean | undefined;
  /** Keeps the tooltip hidden, while the control's own card is open for instance. */
  readonly shut?: boolean | undefined;
  /** Shows before anybody can press the control, for what they must know first. */
  readonly atOnce?: boolean | undefined;
}

/** Hides the tooltip that shows: the pointer may rest on one control while the keyboard is on another. */
let hideShown: (() => void) | undefined;

/** Words beside a control, shown while the pointer rests on it and at once when the keyboard reaches it. The newest shows alone. */
export function Tooltip({
  text,
  lead,
  placement,
  children,
  isDescribed = false,
  shut = false,
  atOnce = false,
}: TooltipProps) {
  const id = useId();
  /** The pointer is over the control, but may have been there before it: it comes to it by moving. */
  const isUnderPointer = useRef(false);
  const [resting, setResting] = useState<HTMLElement>();
  const [target, setTarget] = useState<HTMLElement>();
  const own = children.props as DescribedControlProps;

  const hide = useCallback(() => {
    setResting(undefined);
    setTarget(undefined);
  }, []);

  useLayoutEffect(() => {
    if (!resting) return;
    return followPointer(resting, (isOver) => {
      if (!isOver) hide();
    });
  }, [resting, hide]);

  useEffect(() => {
    if (!resting) return;
    const timer = setTimeout(() => setTarget(resting), HOVER_DELAY_MS);
    return () => clearTimeout(timer);
  }, [resting]);

  useEffect(() => {
    if (!target) return;
    const pressed = (event: KeyboardEvent): void => {
      if (event.key === "Escape" && !event.isComposing) hide();
    };
    document.addEventListener("keydown", pressed, true);
    return () => document.removeEventListener("keydown", pressed, true);
  }, [target, hide]);

  const shown = target && !shut;
  useLayoutEffect(() => {
    if (!shown) return;
    hideShown?.();
    hideShown = hide;
    return () => {
      if (hideShown === hide) hideShown = undefined;
    };
  }, [shown, hide]);

  // Most tooltips show their control's name, which is not to be read out twice.
  const describes = shown && !isDescribed && !(target.ariaLabel ?? target.textContent)?.includes(text);
  return (
    <>
      {cloneElement(children, {
        "aria-describedby": [own["aria-describedby"], describes && id].filter(Boolean).join(" ") || undefined,
        onPointerEnter: (event: PointerEvent<never>) => {
          own.onPointerEnter?.(event);
          isUnderPointer.current = isOwn(event);
        },
        onPointerMove: (event: PointerEvent<never>) => {
          own.onPointerMove?.(event);
          if (!isUnderPointer.current) return;
          isUnderPointer.current = false;
          setResting(event.currentTarget);
          if (atOnce) setTarget(event.currentTarget);
        },
        onPointerLeave: (event: PointerEvent<never>) => {
          own.onPointerLeave?.(event);
          if (isOwn(event)) hide();
        },
        onFocus: (event: FocusEvent<never>) => {
          own.onFocus?.(event);
          if (isOwn(event) && (event.target as Element).matches(":focus-visible")) setTarget(event.currentTarget);
        },
        onBlur: (event: FocusEvent<never>) => {
          own.onBlur?.(event);
          if (isOwn(event)) hide();
        },
      } satisfies DescribedControlProps)}
      {shown && <TooltipCard id={id} text={text} lead={lead} placement={placement} target={target} />}
    </>
  );
}

/** Events of a card that the control opened come up to the control too; they are not about it. */
const isOwn = (event: { readonly currentTarget: Element; readonly target: EventTarget }): boolean =>
  event.target instanceof Node && event.currentTarget.contains(event.target);

interface TooltipCardProps extends TooltipWords {
  readonly id: string;
  readonly target: Element;
}

function TooltipCard({ id, text, lead, placement, target }: TooltipCardProps) {
  const card = useRef<HTMLDivElement>(null);

  // biome-ignore lint/correctness/useExhaustiveDependencies(text): a longer text makes another card to place.
  useLayoutEffect(() => {
    const element = card.current;
    if (!element) return;
    element.style.left = "0";
    element.style.top = "0";
    element.style.maxHeight = "";
    const place = placeTooltip(
      placement,
      target.getBoundingClientRect(),
      element.getBoundingClientRect(),
      clientSize(),
    );
    element.style.left = `${place.left}px`;
    element.style.top = `${place.top}px`;
    element.style.maxHeight = `${place.room}px`;
    element.style.setProperty("--tooltip-pointer", `${place.pointer}px`);
    element.dataset.side = place.side;
  }, [placement, target, text]);

  return createPortal(
    <div
      ref={card}
      id={id}
      role="tooltip"
      className={classNames(styles.tooltip, placement === "Right" && styles.atRight, Boolean(lead) && styles.withLead)}
    >
      {lead && (
        <span className={styles.lead} aria-hidden="true">
          {lead}
        </span>
      )}
      <span className={styles.words}>{text}</span>
    </div>,
    document.body,
  );
}
