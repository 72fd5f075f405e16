type Tell = (isInView: boolean) => void;

/** The elements that are followed with a margin, and the one observer of them all. */
interface Followed {
  readonly observer: IntersectionObserver;
  readonly listeners: Map<Element, Tell>;
}

const followed = new Map<number, Followed>();

function followedWithin(margin: number): Followed {
  const known = followed.get(margin);
  if (known) return known;
  const listeners = new Map<Element, Tell>();
  const tell = (entries: readonly IntersectionObserverEntry[]): void => {
    for (const { target, isIntersecting } of entries) listeners.get(target)?.(isIntersecting);
  };
  // Of the scrolling box that holds an element: the window's own margin would end at that box.
  const observer = new IntersectionObserver(tell, { scrollMargin: `${margin}px` });
  const made = { observer, listeners };
  followed.set(margin, made);
  return made;
}

/**
 * Tells whether an element is in view, or within so many pixels of it: soon after the call and at each change. Gives what
 * ends it. An element has one listener for a margin.
 */
export function followView(element: Element, margin: number, tell: Tell): () => void {
  const { observer, listeners } = followedWithin(margin);
  listeners.set(element, tell);
  observer.observe(element);
  return () => {
    listeners.delete(element);
    observer.unobserve(element);
  };
}
