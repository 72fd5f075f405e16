/*
 * Pins down the pixel arithmetic of faces, dots and cuts with worked numbers, and the test for
 * transparent pixels.
 */
import { expect, test } from "vitest";
import { AVATAR_SIZES, initialsFontSize, shiftedCut, stackedFacesPlace, statusDotPlace } from "./face-geometry.ts";
import { hasTransparentPixel } from "./picture-opacity.ts";

// For the small dot on 32 pixels: 32 - 0 - 10 = 22, its centre is 22 + 5 = 27, and the radius 5 +
// 3 = 8. The medium dot's inset of -3 pushes it outwards: 80 + 3 - 16 = 67.
test.each([
  ["Small", AVATAR_SIZES.List, { left: 22, diameter: 10, cut: { x: 27, y: 27, radius: 8 } }],
  ["Medium", AVATAR_SIZES.Profile, { left: 67, diameter: 16, cut: { x: 75, y: 75, radius: 13 } }],
  ["Large", AVATAR_SIZES.FullProfile, { left: 95, diameter: 24, cut: { x: 107, y: 107, radius: 19 } }],
] as const)("a %s status dot has its place on a face of %i", (dot, size, place) => {
  expect(statusDotPlace(dot, size)).toEqual({ ...place, top: place.left });
});

// For 20 pixels: 12.5 rounds to 13, the centre is 20 - 6.5 = 13.5, and the radius 6.5 + 1.25 =
// 7.75.
test.each([
  [20, 13, { x: 13.5, y: 13.5, radius: 7.75 }],
  [32, 20, { x: 22, y: 22, radius: 12 }],
  [40, 25, { x: 27.5, y: 27.5, radius: 15 }],
])("two faces in %i pixels are %i wide, the back one cut round the front one", (size, face, backCut) => {
  expect(stackedFacesPlace(size)).toEqual({ face, backCut });
});

test("the front face of two is cut round the dot", () => {
  // The front face of 20 stands 32 - 20 = 12 pixels in, so 27 becomes 15.
  expect(shiftedCut(statusDotPlace("Small", 32).cut, 12)).toEqual({ x: 15, y: 15, radius: 8 });
});

test.each([
  [12, 5],
  [16, 6],
  [32, 13],
  [80, 32],
])("the initials of a face of %i are %i high", (size, initials) => {
  expect(initialsFontSize(size)).toBe(initials);
});

test("one pixel that is almost opaque makes a picture transparent", () => {
  expect(hasTransparentPixel([0, 0, 0, 255, 9, 9, 9, 254])).toBe(true);
  // Here 254 is a colour value; only every fourth number, the alpha, counts.
  expect(hasTransparentPixel([0, 0, 0, 255, 254, 9, 9, 255])).toBe(false);
  expect(hasTransparentPixel([])).toBe(false);
});
