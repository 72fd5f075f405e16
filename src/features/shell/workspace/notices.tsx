import { useLayoutEffect, useRef } from "react";
import styles from "./notices.module.css";

/**
 * The one element in which the notices are drawn. Each content takes it in where it wants them, so that the notices and
 * the dialogues that they open live on while the content changes.
 */
export class NoticesHost {
  readonly element: HTMLElement = document.createElement("div");
  #focused: HTMLElement | undefined;

  constructor() {
    this.element.className = styles.notices ?? "";
  }

  /** Moves the notices there, with the focus if they had it. Gives what to call before the place goes. */
  enter(place: Element): () => void {
    place.append(this.element);
    this.#focused?.focus();
    this.#focused = undefined;
    return () => {
      const { activeElement } = document;
      if (activeElement instanceof HTMLElement && this.element.contains(activeElement)) this.#focused = activeElement;
    };
  }
}

/** Where a content has the notices. */
export function NoticesPlace({ host }: { readonly host: NoticesHost }) {
  const place = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => (place.current ? host.enter(place.current) : undefined), [host]);
  return <div ref={place} data-passing className={styles.notices} />;
}
