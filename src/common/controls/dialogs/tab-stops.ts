import type { KeyboardEvent } from "react";

const FOCUSABLE = ["button:enabled", "input:enabled", "select:enabled", "textarea:enabled", "a[href]", "[tabindex]"]
  .map((selector) => `${selector}:not([tabindex="-1"])`)
  .join(",");

/** Of a group of radio buttons Tab reaches only the checked one. */
function isLeftOut(element: Element): boolean {
  if (!(element instanceof HTMLInputElement) || element.type !== "radio" || element.checked || !element.name)
    return false;
  const group = element.getRootNode() as ParentNode;
  return group.querySelector(`input[type="radio"][name="${CSS.escape(element.name)}"]:checked`) !== null;
}

/** The engine makes a box that scrolls a stop of its own where nothing inside it is one. */
const isScrolledByKeys = (box: Element): boolean => box.scrollHeight > box.clientHeight && tabStopsOf(box).length === 0;

/** The elements inside `root` that Tab reaches, in the document's order. */
export const tabStopsOf = (root: Element): readonly HTMLElement[] =>
  [...root.querySelectorAll<HTMLElement>(`${FOCUSABLE},[data-bar]`)].filter(
    (element) =>
      element.checkVisibility({ visibilityProperty: true }) &&
      (element.matches(FOCUSABLE) ? !isLeftOut(element) : isScrolledByKeys(element)),
  );

/**
 * Where Tab goes from the stop at `index` (-1: from none of them) when it must wrap round within `count` stops; none
 * where its ordinary way stays inside.
 */
function cycledFocusIndex(count: number, index: number, backwards: boolean): number | undefined {
  if (count === 0) return undefined;
  if (backwards) return index <= 0 ? count - 1 : undefined;
  return index === count - 1 ? 0 : undefined;
}

/** The focus trap of a dialogue or card, which answers its keys: at its last stop Tab goes on at the first one. */
export function keepTabInside(event: KeyboardEvent): void {
  const { currentTarget, target, key } = event;
  // Keys of a card that floats over it come here too; they take their own way there.
  if (key !== "Tab" || !(target instanceof Node && currentTarget.contains(target))) return;
  const stops = tabStopsOf(currentTarget);
  const index = stops.indexOf(document.activeElement as HTMLElement);
  const next = cycledFocusIndex(stops.length, index, event.shiftKey);
  if (next === undefined) return;
  event.preventDefault();
  stops[next]?.focus();
}
