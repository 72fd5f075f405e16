import { createContext, use, useEffect, useLayoutEffect, useRef } from "react";
import { classNames } from "../class-names.ts";
import styles from "./kept-view.module.css";
import type { KeptViews } from "./kept-views.ts";

export const KeptViewsContext = createContext<KeptViews | undefined>(undefined);

/** What hasn't come by then has its own ways to say so. */
const LONGEST_MS = 1000;

interface KeptViewProps {
  readonly name: string;
  /** What the part shows; none while that isn't known, and where it won't show that at a start. */
  readonly subject: string | undefined;
  /** Which element tells that the part has come. */
  readonly until: string;
  /** Whether the part shows what it would show at a start. */
  readonly isAsAtStart?: (part: Element) => boolean;
  readonly className?: string | undefined;
}

const always = (): boolean => true;

/** Stands first in a part of the window, and until that has come it shows what stood there when the app was closed. */
export function KeptView({ name, subject, until, isAsAtStart = always, className }: KeptViewProps) {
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
    const timer = setTimeout(end, LONGEST_MS);
    return end;
  }, [views, name, subject, until]);

  useEffect(() => {
    const element = box.current?.parentElement;
    if (!element || subject === undefined) return;
    return views?.follow(name, {
      subject,
      element,
      isAsAtStart: () => element.querySelector(until) !== null && isAsAtStart(element),
    });
  }, [views, name, subject, until, isAsAtStart]);

  return <div ref={box} inert aria-hidden="true" className={classNames(styles.view, className)} />;
}
