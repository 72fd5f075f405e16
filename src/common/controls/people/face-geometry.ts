import type { CSSProperties } from "react";

/** The sides of the faces that the page draws, in pixels. Every face has one of them. */
export const AVATAR_SIZES = {
  Chip: 12,
  Inline: 16,
  QuickSwitcher: 20,
  Compact: 24,
  List: 32,
  Message: 40,
  RailIcon: 40,
  Preview: 48,
  Profile: 80,
  GroupNew: 80,
  FullProfile: 120,
  GroupEdit: 120,
} as const;

export type AvatarSizeName = keyof typeof AVATAR_SIZES;

/** A circle that is cleared out of a face, in pixels from the face's top left corner. */
export interface FaceCut {
  readonly x: number;
  readonly y: number;
  readonly radius: number;
}

export type StatusDotSize = "Small" | "Medium" | "Large";

interface StatusDotMeasures {
  readonly diameter: number;
  /** The clear gap between the dot and the face. */
  readonly ring: number;
  /** How far the dot stands in from the face's lower right corner; it stands out of it when negative. */
  readonly inset: number;
}

export const STATUS_DOT_MEASURES: Readonly<Record<StatusDotSize, StatusDotMeasures>> = {
  Small: { diameter: 10, ring: 3, inset: 0 },
  Medium: { diameter: 16, ring: 5, inset: -3 },
  Large: { diameter: 24, ring: 7, inset: 1 },
};

/** The size of a face's initials. */
export function initialsFontSize(size: number): number {
  return Math.round(size * 0.4);
}

/** The properties from which a face's look takes its measures. */
export function faceStyle(size: number, cut?: FaceCut): CSSProperties {
  return {
    "--avatar-size": `${size}px`,
    "--avatar-initials-size": `${initialsFontSize(size)}px`,
    ...(cut && {
      "--avatar-cut-x": `${cut.x}px`,
      "--avatar-cut-y": `${cut.y}px`,
      "--avatar-cut-radius": `${cut.radius}px`,
    }),
  } as CSSProperties;
}

export interface StatusDotPlace {
  readonly left: number;
  readonly top: number;
  readonly diameter: number;
  /** What is cleared out of the face round the dot. */
  readonly cut: FaceCut;
}

/** Where a status dot lies on a face of a size. */
export function statusDotPlace(dotSize: StatusDotSize, avatarSize: number): StatusDotPlace {
  const { diameter, ring, inset } = STATUS_DOT_MEASURES[dotSize];
  const edge = avatarSize - inset - diameter;
  const centre = edge + diameter / 2;
  return { left: edge, top: edge, diameter, cut: { x: centre, y: centre, radius: diameter / 2 + ring } };
}

/** A cut of an avatar as a face sees it that stands some pixels in from the avatar's top left corner. */
export function shiftedCut(cut: FaceCut, offset: number): FaceCut {
  return { x: cut.x - offset, y: cut.y - offset, radius: cut.radius };
}

/** The size of the two faces that stand for a room, and what the front one clears out of the back one. */
export function stackedFacesPlace(size: number): { readonly face: number; readonly backCut: FaceCut } {
  const face = Math.round(size * 0.625);
  const centre = size - face / 2;
  return { face, backCut: { x: centre, y: centre, radius: face / 2 + size / 16 } };
}
