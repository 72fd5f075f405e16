/*
 * Checks that the mark of the pointed row waits for the list to rest, with timers and animation
 * frames moved by hand.
 */
import { afterEach, expect, test, vi } from "vitest";
import { RowMarkStore } from "../row/row-marks.ts";
import { PointedRow } from "./pointed-row.ts";

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("rows that pass under the pointer are marked only once the list rests, however late its frames are", () => {
  vi.useFakeTimers();
  const frames = new Map<number, () => void>();
  let asked = 0;
  vi.stubGlobal("requestAnimationFrame", (draw: () => void) => {
    asked += 1;
    frames.set(asked, draw);
    return asked;
  });
  vi.stubGlobal("cancelAnimationFrame", (id: number) => frames.delete(id));
  const frame = (): void => {
    // Copied and cleared before the calls, so that a frame asked for by a callback waits for the
    // next `frame()`.
    const drawn = [...frames.values()];
    frames.clear();
    for (const draw of drawn) draw();
  };

  const marks = new RowMarkStore();
  const pointed = new PointedRow(marks);
  pointed.entered("first");
  expect(marks.rowWith("pointed")).toBe("first");

  pointed.scrolled();
  pointed.left("first");
  pointed.entered("second");
  // The next frame comes after half a second, and brings another scroll event before it is drawn.
  vi.advanceTimersByTime(500);
  // The 100 ms timer has run out by now and asked for a frame. This event cancels it, so `frame()`
  // finds nothing to draw and the mark stays on the first row.
  pointed.scrolled();
  frame();
  expect(marks.rowWith("pointed")).toBe("first");

  pointed.left("second");
  pointed.entered("third");
  vi.advanceTimersByTime(500);
  frame();
  expect(marks.rowWith("pointed")).toBe("third");
});
