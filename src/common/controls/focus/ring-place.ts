/** A box in window coordinates, in pixels. */
export interface Box {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}

/** The measures of a control's outline, in pixels. */
export interface OutlineMeasures {
  readonly line: number;
  readonly offset: number;
  readonly radius: number;
}

/** Where a focus ring stands, and how much of it is cut off at each side. */
interface RingPlace {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly radius: number;
  readonly clip: { readonly top: number; readonly right: number; readonly bottom: number; readonly left: number };
}

/**
 * The place of the ring round a control: it covers the band of the control's own outline, and shows no further than
 * one outline width beyond the viewport.
 */
export function ringPlaceOf(control: Box, { line, offset, radius }: OutlineMeasures, viewport: Box): RingPlace {
  const grown = offset + line;
  const left = control.left - grown;
  const top = control.top - grown;
  const right = control.right + grown;
  const bottom = control.bottom + grown;
  return {
    left,
    top,
    width: right - left,
    height: bottom - top,
    radius: radius > 0 ? radius + grown : 0,
    clip: {
      top: Math.max(0, viewport.top - line - top),
      right: Math.max(0, right - (viewport.right + line)),
      bottom: Math.max(0, bottom - (viewport.bottom + line)),
      left: Math.max(0, viewport.left - line - left),
    },
  };
}
