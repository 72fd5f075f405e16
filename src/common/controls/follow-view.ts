type Tell = (isInView: boolean) => void;

/** The elements of a scrolling box that are followed with a margin, and the one observer of them all. */
interface Followed {
  readonly observer: IntersectionObserver;
  readonly listeners: Map<Element, Tell>;
}

const followed = new WeakMap<Element, Map<number, Followed>>();

function followedIn(box: Element, margin: number): Followed {
  const known = followed.get(box)?.get(margin);
  if (known) return known;
  const listeners = new Map<Element, Tell>();
  const tell = (entries: readonly IntersectionObserverEntry[]): void => {
    for (const { target, isIntersecting } of entries) listeners.get(target)?.(isIntersecting);
  };
  // The box must be named: a margin round the window ends at whatever cuts its content off on the way.
  const observer = new IntersectionObserver(tell, { root: box, rootMargin: `${margin}px 0px` });
  const made = { observer, listeners };
  followed.set(box, (followed.get(box) ?? new Map<number, Followed>()).set(margin, made));
  return made;
}

/**
 * Tells whether an element is in the view of the scroll area that holds it, or within so many pixels of it: soon after the
 * call and at each change. Gives what ends it. An element has one listener for a margin.
 */
export function followView(element: Element, margin: number, tell: Tell): () => void {
  const { observer, listeners } = followedIn(element.closest("[data-bar]") ?? document.body, margin);
  listeners.set(element, tell);
  observer.observe(element);
  return () => {
    listeners.delete(element);
    observer.unobserve(element);
  };
}
