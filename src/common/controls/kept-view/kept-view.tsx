import { createContext, use, useEffect, useLayoutEffect, useRef } from "react";
import { classNames } from "../class-names.ts";
import styles from "./kept-view.module.css";
import type { KeptViews } from "./kept-views.ts";

export const KeptViewsContext = createContext<KeptViews | undefined>(undefined);

/** What hasn't come by then has its own ways to say so. */
const LONGEST_MS = 1000;

/** Stands beside a page that no window is left with, and takes away what the window was left with. */
export function OtherPage() {
  const views = use(KeptViewsContext);
  useLayoutEffect(() => views?.end(), [views]);
  return null;
}

interface KeptViewProps {
  readonly name: string;
  /** What the part shows; none while that isn't known, and where it won't show that at a start. */
  readonly subject: string | undefined;
  /** Which element tells that the part has come; what the part stands in may have a say in it. */
  readonly until: string;
  /** Whether the part shows what it would show at a start. */
  readonly isAsAtStart?: (part: Element) => boolean;
  readonly className?: string | undefined;
}

/** At a start everything stands at its top, and no field holds a word. */
const isUntouched = (part: Element): boolean =>
  !part.querySelector("input:not(:placeholder-shown)") &&
  [...part.querySelectorAll("*")].every(({ scrollTop }) => scrollTop === 0);

/** Stands first in a part of the window, and until that has come it shows what stood there when the app was closed. */
export function KeptView({ name, subject, until, isAsAtStart = isUntouched, className }: KeptViewProps) {
  const views = use(KeptViewsContext);
  const box = useRef<HTMLDivElement>(null);

  useLayoutEffect(() => {
    const cover = box.current;
    const part = cover?.parentElement;
    const last = subject === undefined ? undefined : views?.take(name, subject);
    if (!cover || !part || !last || part.querySelector(until)) return;
    cover.style.width = `${last.width}px`;
    cover.append(last.content);
    const end = (): void => {
      cover.replaceChildren();
      changes.disconnect();
      clearTimeout(timer);
    };
    const hasCome = (): boolean => [...part.querySelectorAll(until)].some((element) => !cover.contains(element));
    const changes = new MutationObserver(() => hasCome() && end());
    changes.observe(part, { attributes: true, childList: true, subtree: true });
    if (part.parentElement) changes.observe(part.parentElement, { attributes: true });
    const timer = setTimeout(end, LONGEST_MS);
    return end;
  }, [views, name, subject, until]);

  useEffect(() => {
    const cover = box.current;
    const element = cover?.parentElement;
    if (!element || subject === undefined) return;
    return views?.follow(name, {
      subject,
      element,
      isAsAtStart: () => !cover.hasChildNodes() && element.querySelector(until) !== null && isAsAtStart(element),
    });
  }, [views, name, subject, until, isAsAtStart]);

  return <div ref={box} inert aria-hidden="true" className={classNames(styles.view, className)} />;
}
