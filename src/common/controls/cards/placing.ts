/** A control's rectangle in window coordinates, in pixels. */
export interface TargetBox {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
}

interface Size {
  readonly width: number;
  readonly height: number;
}

/** Where a floating card goes. */
export type CardAnchor =
  | { readonly kind: "Point"; readonly x: number; readonly y: number }
  | { readonly kind: "Beside"; readonly target: TargetBox; readonly gap: number; readonly side?: "Left" | "Right" }
  | { readonly kind: "AboveLeftEdge"; readonly target: TargetBox; readonly gap?: number }
  | {
      readonly kind:
        | "AboveRightEdge"
        | "UnderRightEdge"
        | "UnderLineRightEdge"
        | "OnLineRightEdge"
        | "UnderLeftEdge"
        | "UnderCentre";
      readonly target: TargetBox;
    };

/** The anchor, once what the card belongs to has moved by this much. */
export function movedAnchor(anchor: CardAnchor, byX: number, byY: number): CardAnchor {
  if (anchor.kind === "Point") return { ...anchor, x: anchor.x + byX, y: anchor.y + byY };
  const { left, top, width, height } = anchor.target;
  return { ...anchor, target: { left: left + byX, top: top + byY, width, height } };
}

export type TooltipPlacement = "Above" | "Right";

/** A tooltip's place; `pointer` is how far the pointer's middle stands from the card's left (or top) end. */
interface PlacedTooltip {
  readonly side: "Above" | "Below" | "Right";
  readonly left: number;
  readonly top: number;
  /** The height that there is for it. */
  readonly room: number;
  readonly pointer: number;
}

/** What stays free between a card and each edge of the window. */
export const WINDOW_MARGIN = 11;
const TOOLTIP_GAP = 8;
const TOOLTIP_SIDE_GAP = 13;
/** The least distance of a tooltip's pointer from the card's ends. */
const POINTER_END = 14;
/** Between a control and a card above it or centred under it. */
const CONTROL_GAP = 4;
/** Between a button and a card under it. */
export const BUTTON_GAP = 8;
/** The height of a bar's bottom line. */
const LINE = 1;
/** Between a bar's line and a card under it. */
const LINE_GAP = 2;

/** The value kept between the two ends; the low end wins when they cross. */
export const clamp = (value: number, low: number, high: number): number => Math.max(low, Math.min(value, high));

const alongAxis = (centre: number, length: number, room: number): number =>
  clamp(centre - length / 2, WINDOW_MARGIN, room - WINDOW_MARGIN - length);

const inside = (start: number, length: number, room: number): number =>
  clamp(start, WINDOW_MARGIN, room - WINDOW_MARGIN - length);

function aroundPoint(point: number, length: number, room: number): number {
  if (point + length <= room - WINDOW_MARGIN) return point;
  // A window that has become smaller may have left the point outside.
  return inside(point - length >= WINDOW_MARGIN ? point - length : point, length, room);
}

/**
 * Above its control, or below it when there is no room above; "Right" stays at the right. Where it fits on neither side
 * it has what room the larger one gives.
 */
export function placeTooltip(placement: TooltipPlacement, control: TargetBox, card: Size, client: Size): PlacedTooltip {
  if (placement === "Right") {
    const centre = control.top + control.height / 2;
    const top = alongAxis(centre, card.height, client.height);
    const left = control.left + control.width + TOOLTIP_SIDE_GAP;
    const room = client.height - 2 * WINDOW_MARGIN;
    return { side: "Right", left, top, room, pointer: clamp(centre - top, POINTER_END, card.height - POINTER_END) };
  }
  const centre = control.left + control.width / 2;
  const left = alongAxis(centre, card.width, client.width);
  const pointer = clamp(centre - left, POINTER_END, card.width - POINTER_END);
  const bottom = control.top + control.height + TOOLTIP_GAP;
  const above = control.top - TOOLTIP_GAP - WINDOW_MARGIN;
  const below = client.height - WINDOW_MARGIN - bottom;
  if (card.height > above && (card.height <= below || below >= above))
    return { side: "Below", left, top: bottom, room: below, pointer };
  const height = Math.min(card.height, above);
  return { side: "Above", left, top: control.top - TOOLTIP_GAP - height, room: above, pointer };
}

function startBeside(anchor: CardAnchor & { readonly kind: "Beside" }, card: Size, client: Size): number {
  const { target, gap, side } = anchor;
  const atRight = target.left + target.width + gap;
  const atLeft = target.left - gap - card.width;
  const fitsRight = atRight + card.width <= client.width - WINDOW_MARGIN;
  const fitsLeft = atLeft >= WINDOW_MARGIN;
  const goesLeft = side === "Left" ? fitsLeft || !fitsRight : fitsLeft && !fitsRight;
  return goesLeft ? atLeft : atRight;
}

function startOf(
  anchor: Exclude<CardAnchor, { readonly kind: "Point" }>,
  card: Size,
  client: Size,
): { readonly left: number; readonly top: number } {
  const { target } = anchor;
  const bottom = target.top + target.height;
  const atRightEdge = target.left + target.width - card.width;
  switch (anchor.kind) {
    case "Beside":
      return { left: startBeside(anchor, card, client), top: target.top };
    case "AboveRightEdge":
      return { left: atRightEdge, top: target.top - CONTROL_GAP - card.height };
    case "AboveLeftEdge":
      return { left: target.left, top: target.top - (anchor.gap ?? CONTROL_GAP) - card.height };
    case "UnderRightEdge":
      return { left: atRightEdge, top: bottom + BUTTON_GAP };
    case "UnderLineRightEdge":
      return { left: atRightEdge, top: bottom + LINE + LINE_GAP };
    case "OnLineRightEdge":
      return { left: atRightEdge, top: bottom - LINE };
    case "UnderLeftEdge":
      return { left: target.left, top: bottom + BUTTON_GAP };
    case "UnderCentre":
      return { left: target.left + (target.width - card.width) / 2, top: bottom + CONTROL_GAP };
  }
}

/**
 * The card's left and top for its anchor, kept inside the window; a card too large for it keeps the near margin. From a
 * point near the window's left or top edge the card still starts at the point.
 */
export function placeCard(
  anchor: CardAnchor,
  card: Size,
  client: Size,
): { readonly left: number; readonly top: number } {
  if (anchor.kind === "Point") {
    return {
      left: aroundPoint(anchor.x, card.width, client.width),
      top: aroundPoint(anchor.y, card.height, client.height),
    };
  }
  const { left, top } = startOf(anchor, card, client);
  return { left: inside(left, card.width, client.width), top: inside(top, card.height, client.height) };
}

/** Where a card that stands in the window already has to go so that none of it ends beyond the far edges. */
export function keepInside(card: TargetBox, client: Size): { readonly left: number; readonly top: number } {
  const kept = (start: number, length: number, room: number): number =>
    Math.min(start, Math.max(WINDOW_MARGIN, room - WINDOW_MARGIN - length));
  return { left: kept(card.left, card.width, client.width), top: kept(card.top, card.height, client.height) };
}

/** The side of a target that has more room for a card. */
export const besideSide = (target: TargetBox, clientWidth: number): "Left" | "Right" =>
  target.left + target.width / 2 > clientWidth / 2 ? "Left" : "Right";

/** The button's column within its bar: the button's left and width, the top and height of the header round it. */
export function columnToBarFoot(button: Element | null | undefined): TargetBox | undefined {
  if (!button) return undefined;
  const { left, width } = button.getBoundingClientRect();
  const { top, height } = (button.closest("header") ?? button).getBoundingClientRect();
  return { left, width, top, height };
}

/** The greatest height of a card that hangs on the bar's line, as a style has it: the window may become another one. */
export const heightOnLine = (bar: TargetBox): string =>
  `calc(100vh - ${WINDOW_MARGIN + bar.top + bar.height - LINE}px)`;

/** The size of the page's client area. */
export const clientSize = (): Size => ({
  width: document.documentElement.clientWidth,
  height: document.documentElement.clientHeight,
});
