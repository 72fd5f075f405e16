/*
 * The pen of the glyph tables. A glyph lies on a canvas of 256 by 256 and keeps about 24 free at each side; lines are
 * round at ends and corners. The outlines below all run clockwise, so that those of one shape join where they overlap.
 */

type Point = readonly [x: number, y: number];

const short = (value: number): string => `${Math.round(value * 10) / 10}`;
const at = (x: number, y: number): string => `${short(x)} ${short(y)}`;

// Outlines

/** A rectangle with round corners. */
export function box(x: number, y: number, width: number, height: number, radius: number): string {
  const arc = (dx: number, dy: number): string => `a${radius} ${radius} 0 0 1 ${dx} ${dy}`;
  return (
    `M${at(x + radius, y)}h${short(width - 2 * radius)}${arc(radius, radius)}v${short(height - 2 * radius)}` +
    `${arc(-radius, radius)}h${short(2 * radius - width)}${arc(-radius, -radius)}v${short(2 * radius - height)}` +
    `${arc(radius, -radius)}z`
  );
}

export const disc = (x: number, y: number, radius: number): string =>
  box(x - radius, y - radius, 2 * radius, 2 * radius, radius);

/** A filled stroke with round ends. */
export function bar(x1: number, y1: number, x2: number, y2: number, width: number): string {
  const length = Math.hypot(x2 - x1, y2 - y1);
  const dx = ((y2 - y1) / length) * (width / 2);
  const dy = ((x1 - x2) / length) * (width / 2);
  const cap = `A${short(width / 2)} ${short(width / 2)} 0 0 1 `;
  return `M${at(x1 + dx, y1 + dy)}L${at(x2 + dx, y2 + dy)}${cap}${at(x2 - dx, y2 - dy)}L${at(x1 - dx, y1 - dy)}${cap}${at(x1 + dx, y1 + dy)}z`;
}

/** A shape with straight sides, its corners rounded; the points run clockwise. */
export function polygon(radius: number, ...points: readonly Point[]): string {
  const corners = points.map(([x, y], index) => {
    const towards = ([toX, toY]: Point): string => {
      const length = Math.hypot(toX - x, toY - y);
      const share = Math.min(radius, length / 2) / length;
      return at(x + (toX - x) * share, y + (toY - y) * share);
    };
    const before = points.at(index - 1) as Point;
    const after = points[(index + 1) % points.length] as Point;
    return `${towards(before)}Q${at(x, y)} ${towards(after)}`;
  });
  return `M${corners.join("L")}z`;
}

/** A person's shoulders: an arch that stands on `bottom`. */
export function shoulders(x: number, top: number, halfWidth: number, bottom: number): string {
  const left = x - halfWidth;
  const right = x + halfWidth;
  const bend = top + (bottom - top) * 0.3;
  return (
    `M${at(left, bottom - 14)}C${at(left, bend)} ${at(x - halfWidth * 0.6, top)} ${at(x, top)}` +
    `S${at(right, bend)} ${at(right, bottom - 14)}a14 14 0 0 1-14 14H${short(left + 14)}a14 14 0 0 1-14-14z`
  );
}

/** A sheet of paper whose top right corner is folded over, with a gap along the fold. */
export function foldedSheet(x: number, y: number, width: number, height: number, fold: number): string {
  const right = x + width;
  const bottom = y + height;
  const gap = 16;
  const inner = right - fold - gap;
  return (
    `M${at(x + 20, y)}H${short(inner)}V${short(y + fold)}a${gap} ${gap} 0 0 0 ${gap} ${gap}H${short(right)}V${short(bottom - 20)}` +
    `a20 20 0 0 1-20 20H${short(x + 20)}a20 20 0 0 1-20-20V${short(y + 20)}a20 20 0 0 1 20-20z` +
    polygon(8, [right - fold, y], [right, y + fold], [right - fold, y + fold])
  );
}

// Parts

/** A filled shape. */
export const fill = (...outlines: readonly string[]): string => `<path d="${outlines.join("")}"/>`;

/** A filled shape whose inner outlines are holes. */
export const holes = (...outlines: readonly string[]): string => `<path fill-rule="evenodd" d="${outlines.join("")}"/>`;

const strokeOf = (width: number): string =>
  `stroke="currentColor" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"`;

/** An open stroke. */
export const line = (width: number, ...strokes: readonly string[]): string =>
  `<path fill="none" ${strokeOf(width)} d="${strokes.join("")}"/>`;

/** A filled shape whose corners a stroke along its edge rounds. */
export const edge = (width: number, ...outlines: readonly string[]): string =>
  `<path fill-rule="evenodd" ${strokeOf(width)} d="${outlines.join("")}"/>`;

/**
 * `shape` without the region that `removed` covers. The identifier is the glyph's own: every copy of it on a page says
 * the same, so any of them serves, a hidden one too.
 */
export const cut = (id: string, removed: string, shape: string): string =>
  `<mask id="${id}" maskUnits="userSpaceOnUse" x="0" y="0" width="256" height="256" visibility="visible">` +
  `<path fill="#fff" d="M0 0h256v256H0z"/><g color="#000" fill="#000">${removed}</g></mask>` +
  `<g mask="url(#${id})">${shape}</g>`;

export const turned = (degrees: number, ...parts: readonly string[]): string =>
  `<g transform="rotate(${degrees} 128 128)">${parts.join("")}</g>`;

/** The parts flipped left to right. */
export const mirrored = (...parts: readonly string[]): string =>
  `<g transform="matrix(-1 0 0 1 256 0)">${parts.join("")}</g>`;

/** Parts that a site can colour apart. */
export const toned = (tone: string, ...parts: readonly string[]): string =>
  `<g data-tone="${tone}">${parts.join("")}</g>`;

// The whole

export const onCanvas = (viewBox: string, ...parts: readonly string[]): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${viewBox}" fill="currentColor">${parts.join("")}</svg>`;

export const glyph = (...parts: readonly string[]): string => onCanvas("0 0 256 256", ...parts);
