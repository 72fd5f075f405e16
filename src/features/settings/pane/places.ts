import type { Subsection } from "../navigation/section-words.ts";

/** By how much a place may be missed and still count as reached: the engine keeps scroll positions in fractions. */
export const PASSED_TOLERANCE = 0.5;

/** A drawn heading and the scroll position at which it stands where the first one stands at the pane's top. */
interface PlacedHeading {
  readonly id: string;
  readonly place: number;
}

type Tops = ReadonlyMap<string, number>;

/** The headings that are drawn, in the section's order. */
export function placedHeadings(subsections: readonly Subsection[], tops: Tops): readonly PlacedHeading[] {
  const drawn = subsections.flatMap(({ id }) => {
    const top = tops.get(id);
    return top === undefined ? [] : [{ id, top }];
  });
  const first = drawn[0]?.top ?? 0;
  return drawn.map(({ id, top }) => ({ id, place: top - first }));
}

/** The subsection in which the reader is at a scroll position. */
export function currentAt(headings: readonly PlacedHeading[], position: number): string | undefined {
  const passed = headings.findLast(({ place }) => place <= position + PASSED_TOLERANCE);
  return (passed ?? headings[0])?.id;
}

/**
 * The scroll position at which the topmost of the wanted headings and rows stands where the first heading stands at the
 * pane's top; none while none of them is drawn.
 */
export function landingPlace(
  subsections: readonly Subsection[],
  tops: Tops,
  anchors: readonly string[],
): number | undefined {
  const wanted = anchors.flatMap((anchor) => tops.get(anchor) ?? []);
  if (wanted.length === 0) return undefined;
  const firstHeading = subsections.find(({ id }) => tops.has(id));
  const restLine = (firstHeading && tops.get(firstHeading.id)) ?? Math.min(...tops.values());
  return Math.max(0, Math.min(...wanted) - restLine);
}

interface PaneMeasures {
  /** The scroll position that must be reachable. */
  readonly needed: number;
  readonly paneHeight: number;
  readonly contentHeight: number;
}

/** How much empty space the content needs under it, in whole pixels, so that it can be scrolled so far. */
export const roomFor = ({ needed, paneHeight, contentHeight }: PaneMeasures): number =>
  Math.max(0, Math.ceil(needed + paneHeight - contentHeight));
